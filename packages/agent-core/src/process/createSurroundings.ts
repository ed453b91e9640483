import { setImmediate, setTimeout } from "node:timers/promises";
import type { StandIns } from "../features/StandIns.ts";
import { ModelCatalog } from "../ground/model/ModelCatalog.ts";
import { PlayedFaults } from "../ground/surroundings/PlayedFaults.ts";
import type { Outside, Surroundings } from "../ground/surroundings/Surroundings.ts";

export function createSurroundings(outside: Outside, standIns: StandIns): Surroundings {
  const { speed, faults } = outside.settings;
  const pause: Surroundings["pause"] = (ms, signal) =>
    speed === 0 ? setImmediate(undefined, { signal }) : setTimeout(ms * speed, undefined, { signal });
  const model = outside.model ?? standIns.createModel(pause);
  const playedFaults = new PlayedFaults(faults === "1", outside.exit);
  return {
    ...outside,
    model,
    catalog: new ModelCatalog(model, playedFaults.unlistedModels),
    faults: playedFaults,
    timestamp: () => new Date(outside.now()).toISOString(),
    pause,
  };
}
