/*
 * Picks the form for the chosen scenario and gives it that scenario's own fields, or renders
 * nothing when none is chosen.
 */
import { MediaScenarioForm } from "../media/MediaScenarioForm.tsx";
import type { Scenario, ScenarioField } from "../templates/catalogRecords.ts";
import { GenericScenarioForm } from "./GenericScenarioForm.tsx";
import type { ScenarioFormProps } from "./ScenarioFormProps.ts";

interface ScenarioFormDialogProps extends Pick<ScenarioFormProps, "onClose" | "onFillPrompt"> {
  scenario: Scenario | null;
  /** Of the whole catalog. */
  fields: readonly ScenarioField[];
}

/** The form of the chosen template. Each template starts from its defaults. */
export function ScenarioFormDialog({ scenario, fields, ...handlers }: ScenarioFormDialogProps) {
  if (!scenario) return null;
  const Form = scenario.categoryId === "visual" ? MediaScenarioForm : GenericScenarioForm;
  // Goes through the ids, so the fields come in the template's order and not the catalog's. An id
  // without a field is left out, since flatMap flattens the empty list away.
  const ownFields = scenario.fieldIds.flatMap((id) => fields.find((field) => field.id === id) ?? []);
  return <Form key={scenario.id} scenario={scenario} fields={ownFields} {...handlers} />;
}
