import type { ServiceAddress } from "@korvane/settings";
import { assembleScenarioCatalog } from "./assembleScenarioCatalog.ts";
import type { ScenarioCatalog } from "./catalogRecords.ts";
import { toScenarioTables } from "./toScenarioTables.ts";

export interface ScenarioCatalogSource {
  /** The first call loads the templates; every call gives the same object. */
  getCatalog(): Promise<ScenarioCatalog>;
}

/** `releases` serves the covers. Where it isn't set they have no image, and the cards draw their own. */
export function createScenarioCatalog(releases: ServiceAddress): ScenarioCatalogSource {
  const coverOrigin = releases.configured ? releases.url : undefined;
  let catalog: ScenarioCatalog | undefined;
  return {
    async getCatalog() {
      const { builtInTemplateFiles } = await import("./builtInTemplateFiles.ts");
      catalog ??= assembleScenarioCatalog(toScenarioTables(builtInTemplateFiles), coverOrigin);
      return catalog;
    },
  };
}
