import catalog from "#resources/task-templates/catalog.json";
import type { TemplateFiles } from "./toScenarioTables.ts";

/** The types hold because the build runs `checkTemplateFiles` on this very object. */
export const builtInTemplateFiles: TemplateFiles = {
  catalog,
  templates: import.meta.glob("./*/*.json", {
    base: "../../../../../resources/task-templates",
    eager: true,
    import: "default",
  }),
};
