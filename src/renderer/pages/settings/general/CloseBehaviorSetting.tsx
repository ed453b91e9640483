/*
 * Shows a choice of what closing the main window does and keeps it through the bridge on
 * window.systemAPI. The stored value is read first and the choice is saved by the same bridge
 * object. A failed load and a failed save raise toasts of their own.
 */
import type { CloseBehavior } from "#shared/localData/closeBehavior.ts";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import { ChoiceField } from "../ChoiceField.tsx";
import { useReading } from "../useReading.ts";
import { useStoredChoice } from "../useStoredChoice.ts";

/** Only Windows asks what closing the main window does. */
export function CloseBehaviorSetting() {
  return window.desktopAPI.platform === "win32" && window.systemAPI.closeBehavior ? <CloseBehaviorField /> : null;
}

function CloseBehaviorField() {
  const { t } = useTranslation("settings");
  const { closeBehavior } = window.systemAPI;
  const reading = useReading<CloseBehavior>(["close-behavior"], read);
  const { isDisabled, choose } = useStoredChoice(reading);
  const tellFailure = () => toast.error(t("closeBehaviorSaveError"));

  async function read(): Promise<CloseBehavior> {
    try {
      // The await keeps a rejected get inside this try. Without it the promise would leave
      // unhandled here and no toast would appear.
      return await closeBehavior.get();
    } catch (error) {
      toast.error(t("closeBehaviorLoadError"));
      // Thrown on so that the reading fails too, which leaves the field disabled.
      throw error;
    }
  }

  return (
    <ChoiceField<CloseBehavior>
      label={t("closeBehavior")}
      names={{ ask: t("closeBehaviorAsk"), hide: t("closeBehaviorHide"), quit: t("closeBehaviorQuit") }}
      value={reading.value ?? "ask"}
      disabled={isDisabled}
      onChoose={(behavior) => choose(behavior, () => closeBehavior.set(behavior), tellFailure)}
    />
  );
}
