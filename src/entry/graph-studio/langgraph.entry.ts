/*
 * Starts the graph studio sidecar with this process's port, environment and exit function.
 */
import { parentPort } from "@korvane/shell/helper";
import { runGraphStudioSidecar } from "./runGraphStudioSidecar.ts";

await runGraphStudioSidecar({
  parentPort,
  env: process.env,
  loadStudio: () => import("@korvane/graph-studio"),
  exit: process.exit,
});
