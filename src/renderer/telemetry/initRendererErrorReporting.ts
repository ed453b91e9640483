import type { ErrorReportIdentity } from "@korvane/protocol";
import { startWindowErrorReporting } from "#shared/failures/windowErrorReporting.page.ts";
import { errorReportingHub, setErrorReportingHub } from "./pageReporter.ts";

/** Starts the page's client, which from then on also reports what no code caught. False when the address is empty. */
export function initRendererErrorReporting(dsn: string): boolean {
  const client = startWindowErrorReporting(dsn, "renderer");
  setErrorReportingHub(client);
  return client !== null;
}

export function setErrorReportAccount(account: ErrorReportIdentity | null): void {
  errorReportingHub()?.setIdentity(account);
}
