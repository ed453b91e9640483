/*
 * Gives a component the logout call and a flag that is true while it runs. A failed call ends in a
 * toast and isn't thrown on, so `logOut` can serve directly as a click handler.
 */
import { useState } from "react";
import { translate } from "../../i18n/i18n.ts";
import { toast } from "../../ui-kit/feedback/toast.ts";
import { getErrorMessageText } from "../getErrorMessageText.ts";

/** Success needs no handling: the session ends, and the sign-in page takes the screen. */
export function useLogout() {
  const [isLoggingOut, setLoggingOut] = useState(false);

  async function logOut(): Promise<void> {
    // Drops a second click while the first call is under way.
    if (isLoggingOut) return;
    setLoggingOut(true);
    try {
      await window.authAPI.logout();
    } catch (error) {
      const description = getErrorMessageText(error) || translate("unknownLogoutError");
      toast.error({ title: translate("logOutFailed"), description });
    } finally {
      setLoggingOut(false);
    }
  }

  return { logOut, isLoggingOut };
}
