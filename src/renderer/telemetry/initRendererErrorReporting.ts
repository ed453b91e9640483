import type { ErrorReportIdentity } from "@korvane/protocol";
import { startWindowErrorReporting, type WindowReportSettings } from "#shared/failures/windowErrorReporting.page.ts";
import { errorReportingHub, setErrorReportingHub } from "./pageReporter.ts";

/** Starts the page's client, which from then on also reports what no code caught. False when the address is empty. */
export function initRendererErrorReporting(settings: WindowReportSettings): boolean {
  const client = startWindowErrorReporting(settings, "renderer");
  setErrorReportingHub(client);
  return client !== null;
}

export function setErrorReportAccount(account: ErrorReportIdentity | null): void {
  errorReportingHub()?.setIdentity(account);
}
