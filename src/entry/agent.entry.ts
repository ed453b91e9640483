/*
 * Starts the agent with this process's port, variables and exit, and leaves the import of the
 * gateway to `runAgentEntry`.
 */
import { parentPort } from "@korvane/shell/helper";
import { readWorkbook } from "./agent/readWorkbook.ts";
import { runAgentEntry } from "./agent/runAgentEntry.ts";

await runAgentEntry({
  parentPort,
  env: process.env,
  loadGateway: () => import("@korvane/agent-core/gateway"),
  readWorkbook,
  exit: process.exit,
});
