import { setImmediate, setTimeout } from "node:timers/promises";
import { PlayedFaults } from "../ground/surroundings/PlayedFaults.ts";
import type { Outside, Surroundings } from "../ground/surroundings/Surroundings.ts";

export function createSurroundings(outside: Outside): Surroundings {
  const { speed, faults } = outside.settings;
  const pause: Surroundings["pause"] = (ms, signal) =>
    speed === 0 ? setImmediate(undefined, { signal }) : setTimeout(ms * speed, undefined, { signal });
  return {
    ...outside,
    faults: new PlayedFaults(faults === "1", outside.exit),
    timestamp: () => new Date(outside.now()).toISOString(),
    pause,
  };
}
