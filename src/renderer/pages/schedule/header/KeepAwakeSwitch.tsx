import { InfoIcon } from "@phosphor-icons/react/Info";
import { useEffect, useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { trackTelemetryEvent } from "../../../telemetry/trackTelemetryEvent.ts";
import { Switch } from "../../../ui-kit/controls/Switch.tsx";
import { Tooltip } from "../../../ui-kit/overlays/Tooltip.tsx";

/** Keeps the computer from sleeping, so that tasks run on time. */
export function KeepAwakeSwitch() {
  const { t } = useTranslation("schedule");
  /** Undefined until it is known. */
  const [isOn, setOn] = useState<boolean>();
  const [isSaving, setSaving] = useState(false);

  useEffect(() => {
    let isShown = true;
    readKeepAwake().then(
      (enabled) => isShown && setOn(enabled),
      (error) => console.error("[ScheduledTasksHeader] keep awake state failed", error),
    );
    return () => {
      isShown = false;
    };
  }, []);

  async function change(wanted: boolean) {
    setSaving(true);
    try {
      const enabled = await window.systemAPI.keepAwake.setEnabled(wanted);
      setOn(enabled);
      if (enabled && !isOn) {
        const change = { keep_awake_before: false, keep_awake_after: true } as const;
        const origin = { entry_source: "schedule_header", result: "success" } as const;
        trackTelemetryEvent("scheduled_task_keep_awake_enabled", { ...change, ...origin });
      }
    } catch (error) {
      console.error("[ScheduledTasksHeader] keep awake failed", error);
    }
    setSaving(false);
  }

  const explanation = (
    <span className="block max-w-66">
      {t("keepAwakeDescription")}
      <span className="mt-1 block text-gray-200">{t("keepAwakeNote")}</span>
    </span>
  );
  return (
    <div className="flex items-center gap-1.5 whitespace-nowrap text-muted-foreground text-sm">
      {t("keepAwake")}
      <Tooltip content={explanation} placement="bottom" closeOnClick={false}>
        <button type="button" aria-label={t("keepAwake")} className="focus-ring rounded-full text-gray-500">
          <InfoIcon aria-hidden size={16} />
        </button>
      </Tooltip>
      <Switch
        size="sm"
        aria-label={t("keepAwake")}
        checked={isOn ?? false}
        disabled={isOn === undefined || isSaving}
        onChange={change}
      />
    </div>
  );
}

/** A page without the bridge rejects here instead of failing as a whole. */
const readKeepAwake = async () => window.systemAPI.keepAwake.getEnabled();
