/*
 * Shows the switch for the agent's memory and, while it is on, a button that opens the saved
 * memories. The parent owns the reading. useStoredChoice derives from it whether the switch is
 * disabled and carries out the save, with a toast if that fails.
 */
import { useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { Switch } from "../../../ui-kit/controls/Switch.tsx";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import type { Reading } from "../useReading.ts";
import { useStoredChoice } from "../useStoredChoice.ts";
import { saveMemoryEnabled } from "./agentSettings.ts";
import { SavedMemoriesDialog } from "./SavedMemoriesDialog.tsx";

export function AgentMemorySetting({ reading }: { reading: Reading<boolean> }) {
  const { t } = useTranslation("settings");
  const [isManaging, setManaging] = useState(false);
  const { isDisabled, choose } = useStoredChoice(reading);
  const tellFailure = () => toast.error(t("failedToUpdateMemorySettings"));
  // An unread value is undefined and counts as off, so the button stays away until the agent has
  // answered true.
  const isOn = reading.value === true;
  // The dialog needs both flags, so it can't stay open once memory is off.
  return (
    <div className="flex h-7 items-center gap-3">
      <h3 id="agent-memory" className="flex-1 font-medium">
        {t("agentMemory")}
      </h3>
      {isOn && (
        <Button variant="outline" size="sm" onClick={() => setManaging(true)}>
          {t("manage")}
        </Button>
      )}
      <Switch
        aria-labelledby="agent-memory"
        checked={isOn}
        disabled={isDisabled}
        onChange={(enabled) => choose(enabled, () => saveMemoryEnabled(enabled), tellFailure)}
      />
      <SavedMemoriesDialog open={isManaging && isOn} onClose={() => setManaging(false)} />
    </div>
  );
}
