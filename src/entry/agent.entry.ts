import { parentPort } from "@korvane/shell/helper";
import { runAgentEntry } from "./agent/runAgentEntry.ts";

await runAgentEntry({
  parentPort,
  env: process.env,
  loadGateway: () => import("@korvane/agent-core/gateway"),
  exit: process.exit,
});
