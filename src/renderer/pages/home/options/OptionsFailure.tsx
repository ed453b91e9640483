import type { ReactNode } from "react";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { FieldError } from "../../../ui-kit/controls/Field.tsx";
import type { OptionsStatus } from "./useFieldOptionGroups.ts";

interface OptionsFailureProps {
  status: OptionsStatus;
  onRetry(): void;
  /** What failed, unless the picker itself says it. */
  children?: ReactNode;
}

/** Below a picker whose choices couldn't be loaded. */
export function OptionsFailure({ status, onRetry, children }: OptionsFailureProps) {
  if (status !== "failed" && status !== "retrying") return null;
  return (
    <FieldError className="flex items-center gap-2 text-xs">
      {children}
      <Button variant="outline" size="sm" className="text-xs" loading={status === "retrying"} onClick={onRetry}>
        重试
      </Button>
    </FieldError>
  );
}
