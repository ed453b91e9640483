import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { filesIn, root } from "../scripts/project.mjs";

const OTHER_CODE = /\.(test|bench|fixture|entry|page)\.ts$|^packages\/graph-studio\//;
const USES_BUILDERS = /^import (\{[^;]*\bz\b[^;]*\} from "@korvane\/protocol"|\* as z from)/m;

// One that is written wrongly would otherwise fail at its first user, since it is built only there.
test("every exported record can be built", async () => {
  const files = filesIn("packages", "src").filter(
    (file) =>
      file.endsWith(".ts") && !OTHER_CODE.test(file) && USES_BUILDERS.test(readFileSync(join(root, file), "utf8")),
  );
  let built = 0;
  for (const file of files) {
    const exported = await import(join(root, file));
    for (const [name, value] of Object.entries(exported)) {
      expect(() => {
        built += buildRecordsIn(value);
      }, `${name} in ${file}`).not.toThrow();
    }
  }
  expect(built).toBeGreaterThan(500);
}, 60_000);

/** Also those in an exported list or group. */
function buildRecordsIn(value: unknown): number {
  if (typeof value !== "object" || value === null) return 0;
  if ("_zod" in value) return 1;
  return Object.values(value).reduce((sum, inner) => sum + buildRecordsIn(inner), 0);
}
