import { check, ErrorReportIdentityMessage } from "@korvane/protocol";
import { IpcChannels } from "#shared/channels/IpcChannels.ts";
import { followErrorReportIdentity } from "#shared/failures/errorReportIdentity.ts";
import { startWindowErrorReporting } from "#shared/failures/windowErrorReporting.page.ts";
import type { MainChannels } from "./mainChannels.ts";

const IdentityUpdate = ErrorReportIdentityMessage.omit({ type: true });

/** Reports the bridge's own uncaught errors, as whoever the main process says is signed in. */
export function startBridgeErrorReporting(main: MainChannels): void {
  const settings = JSON.parse(document.getElementById("settings")?.textContent ?? "{}");
  const client = startWindowErrorReporting(settings, "bridge");
  if (!client) return;

  const follow = followErrorReportIdentity((identity) => client.setIdentity(identity));
  function onUpdate(payload: unknown): void {
    const update = check(IdentityUpdate, payload);
    if (update.ok) follow(update.value);
  }
  main.receive(IpcChannels.ERROR_REPORT_IDENTITY, onUpdate);
  // Without an answer, reports name nobody until the next update.
  main
    .request(IpcChannels.ERROR_REPORT_GET_IDENTITY)()
    .then(onUpdate, () => {});
}
