/*
 * Joins the table's records and the media set into one catalog. Table fields are converted first,
 * because each scenario looks up its references among them, and media data is laid over the result
 * last.
 */
import type { Scenario, ScenarioCatalog } from "./catalogRecords.ts";
import { SCENARIO_CATEGORIES } from "./scenarioCategories.ts";
import { type TableFields, toScenario } from "./toScenario.ts";
import { toScenarioField } from "./toScenarioField.ts";
import type { ScenarioTables } from "./toScenarioTables.ts";

export function assembleScenarioCatalog({ table, mediaSet }: ScenarioTables, coverOrigin?: string): ScenarioCatalog {
  const tableFields: TableFields = new Map(
    table.fields.map((record) => [record.record_id, { field: toScenarioField(record), order: record.字段顺序 }]),
  );
  const mediaFieldIds = new Set(mediaSet.fields.map(({ id }) => id));
  const mediaScenarios = new Map(mediaSet.scenarios.map((scenario) => [scenario.id, scenario]));

  // Media values win because they are spread last. The template becomes ready whatever
  // `toScenario` found, since its prompt and fields have been replaced.
  function withMedia(scenario: Scenario): Scenario {
    const media = mediaScenarios.get(scenario.id);
    return media ? { ...scenario, ...media, availability: "ready" } : scenario;
  }

  // The version joins both sources, as in "2026-09-28:media:2026-10-19", so a change of either
  // date gives a new one.
  return {
    version: `${table.version}:media:${mediaSet.source.fetchedAt}`,
    categories: SCENARIO_CATEGORIES,
    fields: [
      ...Array.from(tableFields.values(), ({ field }) => field).filter(({ id }) => !mediaFieldIds.has(id)),
      ...mediaSet.fields,
    ],
    scenarios: table.scenarios
      .toSorted((a, b) => a.场景序号 - b.场景序号)
      .map((record) => withMedia(toScenario(record, tableFields, coverOrigin))),
  };
}
