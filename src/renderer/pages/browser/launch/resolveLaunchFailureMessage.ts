import type { BrowserLaunchErrorCode } from "#shared/browser-mode/BrowserModeError.ts";
import { textLookup } from "#shared/i18n/textLookup.ts";
import { currentLanguage, translate } from "../../../i18n/i18n.ts";
import { browserPageTexts } from "../browserPageTexts.ts";
import type { LaunchFailure } from "../runtimes/RuntimesView.ts";

const FAILURE_TEXTS = {
  KERNEL_NOT_READY: "browser:kernelNotReady",
  SESSION_LIMIT_EXCEEDED: "browser:sessionLimitExceeded",
  PROXY_DEVICE_EXPIRED: "browser:proxyDeviceExpired",
  PERMISSION_DENIED: "browser:permissionDeniedToLaunchEnvironment",
  ENV_CONFIG_FETCH_FAILED: "browser:environmentConfigFetchFailed",
  PROXY_START_FAILED: "browser:localProxyStartFailed",
  BROWSER_LAUNCH_FAILED: "browser:browserLaunchFailedRetry",
} as const satisfies Record<BrowserLaunchErrorCode, string>;

/** A Chinese message was written for people and is shown as it is. An English one is technical: its code speaks. */
export function resolveLaunchFailureMessage({ errorCode, message = "" }: LaunchFailure): string {
  if (/[\u3400-\u9fff]/.test(message)) return message.trim();
  if (message.includes("ENOSPC")) return textLookup(browserPageTexts, currentLanguage())("diskFull");
  if (errorCode in FAILURE_TEXTS) return translate(FAILURE_TEXTS[errorCode as BrowserLaunchErrorCode]);
  return message.trim() || translate("browser:pleaseTryAgainLater");
}
