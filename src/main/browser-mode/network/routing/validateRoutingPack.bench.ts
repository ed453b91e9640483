/*
 * Times the check of a pack with 50,000 rules, the most a pack may have, beside parsing the same
 * text as JSON.
 */
import { createHash } from "node:crypto";
import { fastestMs } from "#shared/fastestMs.fixture.ts";
import { makePack, makeRule } from "./routingPack.fixture.ts";
import { validateRoutingPack } from "./validateRoutingPack.ts";

export default async function measure() {
  // In no order, so that sorting them costs what it can.
  const rules = Array.from({ length: 50_000 }, (_, index) => {
    // Hashing the index gives the same names on every run.
    const name = createHash("sha256").update(String(index)).digest("hex").slice(0, 12);
    return makeRule(`www.shop-${name}.example`, { type: index % 2 ? "DOMAIN" : "DOMAIN_SUFFIX" });
  });
  const text = JSON.stringify(makePack(rules));
  const yardstick = { what: "parsing it as JSON", value: Number.POSITIVE_INFINITY };
  let value = Number.POSITIVE_INFINITY;
  // The best of ten rounds counts for both. Each round parses the text anew, because
  // validateRoutingPack() freezes the rules it is given.
  for (let round = 0; round < 10; round++) {
    let parsed: unknown;
    yardstick.value = Math.min(yardstick.value, await fastestMs(async () => (parsed = JSON.parse(text)), 1));
    value = Math.min(value, await fastestMs(async () => validateRoutingPack(parsed), 1));
  }
  return [{ what: "checking a routing pack of 50,000 rules", value, unit: "ms", yardstick, goal: 8 }];
}
