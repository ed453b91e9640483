import { translate } from "../../../i18n/i18n.ts";
import { toast } from "../../../ui-kit/feedback/toast.ts";

const CLOSE_REASON_TEXTS = {
  ACCOUNT_DELETED: "browser:browserEnvironmentDeletedClosed",
  PERMISSION_REVOKED: "browser:environmentPermissionRevokedClosed",
  SESSION_LIMIT_EXCEEDED: "browser:browserSessionLimitExceededClosed",
  PROXY_DEVICE_CHANGED: "browser:browserDeviceChangedClosed",
  PROXY_DEVICE_EXPIRED: "browser:browserDeviceExpiredClosed",
} as const;
/** The user was looking at the store's window, and has to find this one first. */
const CLOSE_REASON_SHOWN_MS = 15_000;

/** Says why a store's window has gone, when the service closed it. */
export function tellServiceCloses(): () => void {
  return window.browserModeAPI.onEvent((event) => {
    if (event.type !== "runtime:closed" || !event.closeReason) return;
    toast.error({ title: translate(CLOSE_REASON_TEXTS[event.closeReason]), duration: CLOSE_REASON_SHOWN_MS });
  });
}
