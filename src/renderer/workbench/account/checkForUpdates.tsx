/*
 * Runs an update check through `window.updateAPI` and shows its progress and outcome as toasts. A
 * failed check offers a button that starts the same path again.
 */
import { translate } from "../../i18n/i18n.ts";
import { toast } from "../../ui-kit/feedback/toast.ts";

/** Long enough to reach its button. */
const FAILURE_TOAST_MS = 8000;

/**
 * Shared by all callers in this window, so that a second call only repeats the progress message.
 */
let isChecking = false;

/** Asks for a new version, and tells the answer in a toast. */
export async function checkForUpdates(): Promise<void> {
  const title = translate("checkingForUpdates");
  if (isChecking) return void toast.info(title);
  isChecking = true;
  const dismiss = toast.info({ title, duration: 0 });
  // A rejection is turned into an answer, so that the flag is reset and the progress toast
  // dismissed in that case too.
  const answer = await window.updateAPI.check().catch(() => ({ status: "error" as const }));
  isChecking = false;
  dismiss();

  if (answer.status === "available") toast.success(translate("updateAvailableToast", { version: answer.version }));
  else if (answer.status === "not-available") toast.success(translate("upToDate"));
  else if (answer.status === "busy") toast.error(translate("updateCheckBusy"));
  else offerRetry();
}

function offerRetry(): void {
  // Runs only on a click, when `dismiss` below has long been assigned.
  const retry = () => {
    dismiss();
    void checkForUpdates();
  };
  const description = (
    <button type="button" className="focus-ring rounded-sm underline" onClick={retry}>
      {translate("retry")}
    </button>
  );
  const dismiss = toast.error({ title: translate("updateCheckFailed"), description, duration: FAILURE_TOAST_MS });
}
