/*
 * Shows a lasting error toast with a reconnect button and hands its dismiss function to the
 * caller.
 */
import { translate } from "../../i18n/i18n.ts";
import { Button } from "../../ui-kit/controls/Button.tsx";
import { toast } from "../../ui-kit/feedback/toast.ts";

/** Stays until its button is pressed or the returned function is called. */
export function showConnectionFailedToast(onReconnect: () => void): () => void {
  function reconnect(): void {
    // `dismiss` is assigned below, but this runs only on a press, after the assignment. The toast
    // goes first, so one that `onReconnect` raises isn't mixed with it.
    dismiss();
    onReconnect();
  }
  const dismiss = toast.error({
    title: translate("agentConnectionFailed"),
    duration: 0,
    description: (
      <>
        <p>{translate("agentConnectionFailedDescription")}</p>
        <Button variant="outline" size="sm" className="mt-2" onClick={reconnect}>
          {translate("reconnectAgent")}
        </Button>
      </>
    ),
  });
  return dismiss;
}
