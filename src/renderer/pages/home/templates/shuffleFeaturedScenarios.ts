import type { Scenario, ScenarioCatalog } from "./catalogRecords.ts";

/** The ready and featured templates as a new list. One seed gives one order, on every machine. */
export function shuffleFeaturedScenarios(catalog: ScenarioCatalog, seed: string): Scenario[] {
  const featured = catalog.scenarios.filter(({ isFeatured, availability }) => isFeatured && availability === "ready");
  const random = createSeededRandom(seed);
  for (let last = featured.length - 1; last > 0; last--) {
    const pick = Math.floor(random() * (last + 1));
    [featured[last], featured[pick]] = [featured[pick], featured[last]] as [Scenario, Scenario];
  }
  return featured;
}

/** Numbers from 0 up to 1: Mulberry32, started from the seed's hash. */
export function createSeededRandom(seed: string): () => number {
  let state = hashOf(seed);
  return () => {
    state = (state + 0x6d2b79f5) >>> 0;
    let mixed = Math.imul(state ^ (state >>> 15), state | 1);
    mixed ^= mixed + Math.imul(mixed ^ (mixed >>> 7), mixed | 61);
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 2 ** 32;
  };
}

/** FNV-1a over UTF-16 code units. */
function hashOf(text: string): number {
  return text.split("").reduce((hash, unit) => Math.imul(hash ^ unit.charCodeAt(0), 0x01000193), 0x811c9dc5) >>> 0;
}
