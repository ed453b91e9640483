import { check, type TestResult, TestRunResultMessage } from "@korvane/protocol";
import type { Logger } from "#shared/logging/Logger.ts";
import { givenVariables } from "../main/agent-host/environment/givenVariables.ts";
import { builtFiles } from "./builtFiles.ts";
import type { MainCore } from "./mainCore.ts";
import type { AuthServices } from "./phases/authPhase.ts";

/** Each run works in the same browsers, so the second waits for the first. */
const RUNS = [
  { variable: "BROWSER_MODE_TEST", entry: "e2e", tag: "[E2E]" },
  { variable: "BROWSER_MODE_EVAL", entry: "eval", tag: "[Eval]" },
];

type Run = (typeof RUNS)[number];
type Core = Pick<MainCore, "shell" | "ipcRegistry" | "life"> & {
  log: Logger;
  browserMode: Pick<MainCore["browserMode"], "attachBrowserBridgeListener">;
};
type Session = Pick<AuthServices["auth"]["coordinator"], "getNotificationContext" | "onNotificationContextChanged">;

/** Lets this very application try its browser tools, for whoever develops it. */
export async function startDevTestHarness(core: Core, session: Session): Promise<void> {
  const wanted = RUNS.filter(({ variable }) => process.env[variable] === "1");
  if (wanted.length === 0) return;
  if (!session.getNotificationContext()) {
    core.log.info(`${wanted[0]?.tag} waiting until somebody has signed in`);
    await whenSignedIn(core, session);
  }
  for (const run of wanted) await runToItsEnd(core, run);
}

function whenSignedIn({ ipcRegistry }: Core, session: Session): Promise<void> {
  return new Promise((resolve) => {
    const unsubscribe = session.onNotificationContextChanged((context) => {
      if (!context) return;
      unsubscribe();
      resolve();
    });
    ipcRegistry.addCleanup(unsubscribe);
  });
}

/** Resolves when the run has told its results, or has ended without any. */
function runToItsEnd({ shell, browserMode, life, log }: Core, { entry, tag }: Run): Promise<void> {
  const runner = shell.processes.fork(builtFiles.developmentEntry(entry), {
    serviceName: `korvane-${entry}`,
    env: givenVariables(process.env),
    output: "inherit",
  });
  browserMode.attachBrowserBridgeListener(runner);
  return new Promise((resolve) => {
    let isDone = false;
    runner.on("message", (message) => {
      const done = check(TestRunResultMessage, message);
      if (!done.ok) return;
      isDone = true;
      log.info(done.value.type === "test:done" ? report(done.value.results) : "[Eval] 评估完成");
      resolve();
    });
    runner.on("exit", (code) => {
      if (!isDone && !life.isQuitting) log.error(`${tag} the run ended with code ${code} and without results`);
      resolve();
    });
  });
}

function report(results: TestResult[]): string {
  const passed = results.filter((result) => result.passed).length;
  const lines = results.map(({ name, passed, durationMs, error }) => {
    return `  ${passed ? "✓" : "✗"} ${name} (${durationMs}ms)${error ? `\n    ${error}` : ""}`;
  });
  return [`[E2E] ${passed}/${results.length} passed`, ...lines].join("\n");
}
