// Builds the main process's scripts into the given folder as a release has them, but a test may play their system.
import { bundleForNode } from "@korvane/shell/build";
import { buildConstants } from "../scripts/buildConstants.mjs";
import { entriesIn } from "../scripts/project.mjs";

const [outDir = ""] = process.argv.slice(2);
const define = { ...buildConstants, __STEERED_RELEASE__: "true", __START_LIMIT_MS__: "45000" };
await bundleForNode({ input: entriesIn("src/entry"), outDir, define });
