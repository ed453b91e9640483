/*
 * Maps each display status to a text key and a colour, and renders them as a badge, with a spinner
 * while work is running.
 */
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Spinner } from "../../../ui-kit/brand/Spinner.tsx";
import { Badge } from "../../../ui-kit/display/Badge.tsx";
import type { PluginDisplayStatus } from "../service/pluginStatus.ts";

/**
 * Exported because the facts section shows the same text where no version is known. `satisfies`
 * makes a missing status a type error, and `as const` keeps the keys as literals.
 */
export const STATUS_TEXTS = {
  "coming-soon": "statusComingSoon",
  "not-installed": "statusNotInstalled",
  installing: "statusInstalling",
  "pending-auth": "statusPendingAuth",
  installed: "statusInstalled",
  "update-available": "statusUpdateAvailable",
  updating: "statusUpdating",
  "install-failed": "statusInstallFailed",
  "update-failed": "statusUpdateFailed",
} as const satisfies Record<PluginDisplayStatus, string>;

/**
 * Amber-like "warning" marks what waits for the user, "info" what is running.
 */
const TONES = {
  "coming-soon": "neutral",
  "not-installed": "neutral",
  installing: "info",
  "pending-auth": "warning",
  installed: "success",
  "update-available": "warning",
  updating: "info",
  "install-failed": "error",
  "update-failed": "error",
} as const satisfies Record<PluginDisplayStatus, string>;

export function PluginStatusBadge({ status }: { status: PluginDisplayStatus }) {
  const { t } = useTranslation("plugins");
  return (
    <Badge variant={TONES[status]}>
      {(status === "installing" || status === "updating") && <Spinner size={12} />}
      {t(STATUS_TEXTS[status])}
    </Badge>
  );
}
