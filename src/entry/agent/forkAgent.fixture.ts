/*
 * Forks the built agent through the shell's own helper table and wraps it in a driver that tests
 * and benchmarks sign in with. The script comes from `dist`, so it must have been built first. The
 * caller's variables are spread last and win over the scripted default.
 */
import { join } from "node:path";
import { AgentDriver } from "@korvane/agent-core/testing";
import { Emitter } from "../../../packages/shell/src/Emitter.ts";
import { forkChild } from "../../../packages/shell/src/processes/forkChild.ts";
import { HelperTable } from "../../../packages/shell/src/processes/HelperTable.ts";

const AGENT_SCRIPT = join(import.meta.dirname, "../../../dist/main/agent.js");

/** The built agent as a helper of this process, started as the shell starts it. */
export function forkAgent(env: Record<string, string>) {
  const processes = new HelperTable(new Emitter(), forkChild);
  const helper = processes.fork(AGENT_SCRIPT, {
    serviceName: "korvane-agent",
    env: { KORVANE_AGENT_SCRIPTED: "1", ...env },
    output: "pipe",
  });
  // Listens from the start, so `stop` returns even when the helper ended long before.
  const exited = new Promise<number>((resolve) => helper.on("exit", resolve));
  async function stop(): Promise<void> {
    helper.kill();
    await exited;
  }
  return { helper, exited, stop, agent: new AgentDriver(helper, processes.createChannel) };
}
