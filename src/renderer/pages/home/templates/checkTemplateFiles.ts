import { type Check, check, repeatedIndexes } from "@korvane/protocol";
import { assembleScenarioCatalog } from "./assembleScenarioCatalog.ts";
import { CatalogFile, TemplateFile } from "./templateFileRecords.ts";
import { type ScenarioTables, type TemplateFiles, toScenarioTables } from "./toScenarioTables.ts";
import { ScenarioCatalogError, validateScenarioCatalog } from "./validateScenarioCatalog.ts";

/** Throws unless the files make a sound catalog. The build runs this, so that no page has to. */
export function checkTemplateFiles(files: TemplateFiles): void {
  refuse([
    ...shapeProblems("catalog.json", CatalogFile, files.catalog),
    ...Object.entries(files.templates).flatMap(([path, file]) => shapeProblems(path, TemplateFile, file)),
  ]);
  const tables = toScenarioTables(files);
  refuse(repeatedIds(tables).map((id) => `The id ${id} is used more than once`));
  validateScenarioCatalog(assembleScenarioCatalog(tables));
}

function refuse(problems: string[]): void {
  if (problems.length > 0) throw new ScenarioCatalogError(problems.join("\n"));
}

function shapeProblems(file: string, record: Check, contents: unknown): string[] {
  const result = check(record, contents);
  return result.ok ? [] : result.issues.map(({ path, message }) => [file, ...path, message].join(" › "));
}

/** A copied file that keeps its ids would otherwise take over the fields of its original. */
function repeatedIds({ table, mediaSet }: ScenarioTables) {
  const rows = [...table.scenarios, ...table.fields];
  const ids = [...rows.map((row) => row.record_id), ...mediaSet.fields.map((field) => field.id)];
  return repeatedIndexes(ids, (id) => id).map((index) => ids[index]);
}
