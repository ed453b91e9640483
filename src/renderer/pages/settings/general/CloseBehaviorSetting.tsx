import { useId } from "react";
import type { CloseBehavior } from "#shared/localData/closeBehavior.ts";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Field, FieldLabel } from "../../../ui-kit/controls/Field.tsx";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import { Select } from "../../../ui-kit/select/Select.tsx";
import { useReading } from "../useReading.ts";
import { useStoredChoice } from "../useStoredChoice.ts";

/** Only Windows asks what closing the main window does. */
export function CloseBehaviorSetting() {
  return window.desktopAPI.platform === "win32" && window.systemAPI.closeBehavior ? <CloseBehaviorSelect /> : null;
}

function CloseBehaviorSelect() {
  const { t } = useTranslation("settings");
  const id = useId();
  const reading = useReading(["close-behavior"], read);
  const { isStoring, choose } = useStoredChoice(reading, window.systemAPI.closeBehavior.set, () =>
    toast.error(t("closeBehaviorSaveError")),
  );
  const options = [
    { value: "ask", label: t("closeBehaviorAsk") },
    { value: "hide", label: t("closeBehaviorHide") },
    { value: "quit", label: t("closeBehaviorQuit") },
  ] satisfies { value: CloseBehavior; label: string }[];

  async function read(): Promise<CloseBehavior> {
    try {
      return await window.systemAPI.closeBehavior.get();
    } catch (error) {
      toast.error(t("closeBehaviorLoadError"));
      throw error;
    }
  }

  return (
    <Field>
      <FieldLabel htmlFor={id}>{t("closeBehavior")}</FieldLabel>
      <Select
        id={id}
        options={options}
        value={reading.value ?? "ask"}
        disabled={reading.value === undefined || isStoring}
        onChange={(value) => {
          const behavior = options.find((option) => option.value === value);
          if (behavior) void choose(behavior.value);
        }}
      />
    </Field>
  );
}
