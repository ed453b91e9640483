/*
 * Shows a scenario's fields in a dialog and turns what was entered into a prompt. The entries live
 * here by field id: each control gets its own entry and the value it depends on, and a change goes
 * back through withEntry, which also resets dependents. Filling either shows an error and leaves
 * the dialog open, or hands over the text and then closes.
 */
import { useState } from "react";
import { useLastingState } from "../../../shell/state/lastingState.tsx";
import type { ScenarioField } from "../templates/catalogRecords.ts";
import { dependencyOf, entryOf, type FieldEntries, type FieldEntry, withEntry } from "./FieldEntry.ts";
import { FormDialog } from "./FormDialog.tsx";
import { fillGenericPrompt } from "./fillGenericPrompt.ts";
import { ScenarioFieldControl } from "./ScenarioFieldControl.tsx";
import type { ScenarioFormProps } from "./ScenarioFormProps.ts";

/** Like the catalog's labels, its texts are Chinese in both languages. */
export function GenericScenarioForm({ scenario, fields, onClose, onFillPrompt }: ScenarioFormProps) {
  // The key has the scenario's id, so that two scenarios don't share entries. An empty record
  // means that each field still has its default.
  const [entries, setEntries] = useLastingState<FieldEntries>(`home-form:${scenario.id}`, {});
  const [error, setError] = useState<string>();

  function change(field: ScenarioField, entry: FieldEntry): void {
    // Builds on the earlier entries rather than those of the last render, so two quick changes
    // don't undo each other.
    setEntries((earlier) => withEntry(earlier, fields, field, entry));
    setError(undefined);
  }

  function fill(): void {
    const outcome = fillGenericPrompt(scenario.promptTemplate, fields, entries);
    if ("error" in outcome) return void setError(outcome.error);
    onFillPrompt(outcome.text);
    onClose();
  }

  return (
    <FormDialog
      title={scenario.title || "案例配置"}
      cancelText="取消"
      fillText="填入对话"
      lang="zh-CN"
      className="max-w-155"
      error={error}
      onClose={onClose}
      onFill={fill}
    >
      {fields.map((field) => (
        <ScenarioFieldControl
          key={field.id}
          field={field}
          entry={entryOf(field, entries)}
          dependencyValue={dependencyOf(field, fields, entries)}
          onChange={(entry) => change(field, entry)}
        />
      ))}
    </FormDialog>
  );
}
