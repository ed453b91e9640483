/*
 * Catches what its children throw while rendering and shows the caller's fallback in their place.
 * The error first becomes state for the next render; after the commit it is logged and reported
 * under one fingerprint. The fallback stays until it calls reset.
 */
import { Component, type ErrorInfo, type ReactNode } from "react";
import { errorReportingHub } from "../../telemetry/pageReporter.ts";
import { rendererErrorFingerprint } from "./rendererErrorFingerprint.ts";

export interface ErrorBoundaryProps {
  /** Where the boundary sits, for the log and the report. */
  context: Record<string, unknown>;
  fallback(failure: { error: Error; reset(): void }): ReactNode;
  children?: ReactNode;
}

export class ErrorBoundary extends Component<ErrorBoundaryProps, { error: Error | null }> {
  override state: { error: Error | null } = { error: null };

  static getDerivedStateFromError(thrown: unknown) {
    return { error: asError(thrown) };
  }

  override componentDidCatch(thrown: unknown, { componentStack }: ErrorInfo): void {
    const error = asError(thrown);
    const errorStackId = rendererErrorFingerprint(error, componentStack ?? "");
    const details = { ...this.props.context, errorStackId, componentStack };
    console.error(
      "[renderer][ErrorBoundary]",
      { ...details, errorName: error.name, errorMessage: error.message },
      error,
    );
    // Without a hub only the console line remains; both carry the same errorStackId.
    errorReportingHub()?.capture(error, { contexts: { renderer_error_boundary: details } });
  }

  override render(): ReactNode {
    const { error } = this.state;
    // After a reset the children render afresh, and a child that throws again brings the fallback
    // back.
    return error ? this.props.fallback({ error, reset: () => this.setState({ error: null }) }) : this.props.children;
  }
}

/**
 * Thrown values needn't be errors: a thrown "boom" becomes an Error with the message "boom".
 */
function asError(thrown: unknown): Error {
  return thrown instanceof Error ? thrown : new Error(String(thrown));
}
