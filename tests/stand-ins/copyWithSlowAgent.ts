import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import { copyApplication } from "./copyApplication.ts";

/** A copy of the built application whose agent doesn't begin until the test lets it. */
export function copyWithSlowAgent() {
  const { dist, mainScript, remove } = copyApplication(["main", "bridge", "renderer"]);
  onTestFinished(remove);
  const [agentScript, signal] = [join(dist, "main/agent.js"), join(dist, "go")];
  // It blocks: what the main process posts meanwhile must wait for its listener.
  const wait = `while (!process.getBuiltinModule("node:fs").existsSync(${JSON.stringify(signal)}))
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 50);`;
  writeFileSync(agentScript, `${wait}\n${readFileSync(agentScript, "utf8")}`);
  return { mainScript, letAgentStart: () => writeFileSync(signal, "") };
}
