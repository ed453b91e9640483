/*
 * Shows the switch for system message notifications, whose state is kept behind
 * `window.systemAPI`. `useReading` supplies the stored value, and `useStoredChoice` builds on it
 * to take a change, store it and say when the switch is disabled.
 */
import { BellIcon } from "@phosphor-icons/react/Bell";
import { useTranslation } from "../../i18n/useTranslation.ts";
import { Switch } from "../../ui-kit/controls/Switch.tsx";
import { useReading } from "./useReading.ts";
import { useStoredChoice } from "./useStoredChoice.ts";

export function NotificationsSection() {
  const { t } = useTranslation("settings");
  // Until a value is there, the switch shows off.
  const reading = useReading(["inbox-notifications"], readEnabled);
  const { isDisabled, choose } = useStoredChoice(reading);
  return (
    <div className="flex items-center gap-3 rounded-lg border p-4">
      <BellIcon aria-hidden size={18} className="shrink-0 text-gray-600" />
      <div className="min-w-0 flex-1">
        <h3 id="system-notifications" className="font-medium">
          {t("systemMessageNotifications")}
        </h3>
        <p className="text-muted-foreground text-xs">{t("systemMessageNotificationsDescription")}</p>
      </div>
      <Switch
        aria-labelledby="system-notifications"
        checked={reading.value ?? false}
        disabled={isDisabled}
        onChange={(enabled) => choose(enabled, () => storeEnabled(enabled))}
      />
    </div>
  );
}

/** Without an answer the switch shows off, and can still be used. */
async function readEnabled(): Promise<boolean> {
  try {
    return await window.systemAPI.inboxNotifications.getEnabled();
  } catch {
    // Swallowed here, so a failed read looks the same as a stored "off".
    return false;
  }
}

/**
 * A failure is passed on, unlike in `readEnabled`: the switch goes back to its former state when
 * storing rejects.
 */
async function storeEnabled(enabled: boolean): Promise<boolean> {
  return window.systemAPI.inboxNotifications.setEnabled(enabled);
}
