/*
 * Runs the agent's entry in a test shell, with a gateway whose loading each test controls, to see
 * what becomes of messages that arrive before it is there. One test makes the loading fail and
 * looks at the exit code and the error report; the other lets it succeed and looks at what the
 * gateway hears.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { startLocalServices } from "@korvane/local-services";
import { createTestShell } from "@korvane/shell/testing";
import { expect, onTestFinished, test, vi } from "vitest";
import { type AgentEntryOptions, runAgentEntry } from "./runAgentEntry.ts";

const identity = (generation: number, accountId: string) => ({
  type: "error-report.identity",
  generation,
  identity: { accountId, companyId: "c1", email: null, name: "Ann" },
});

/** Runs the entry as a helper. The gateway is loaded only once the given messages have all arrived. */
function runEntry(env: AgentEntryOptions["env"], messages: object[], loadGateway: AgentEntryOptions["loadGateway"]) {
  // Settles with the exit code or with "running", whichever comes first; the later call changes
  // nothing.
  return new Promise<number | "running">((resolve) => {
    const shell = createTestShell({
      helpers: {
        async agent(parentPort) {
          let unheard = messages.length;
          // Counts down the messages as they arrive, and lets the loading begin at the last one.
          const allHeard = new Promise<void>((done) => parentPort.on("message", () => --unheard === 0 && done()));
          const readWorkbook = () => Promise.reject(new Error("No workbook here"));
          const loadWhenHeard = () => allHeard.then(loadGateway);
          // `resolve` takes the place of `process.exit`, so a fatal end gives its code to the test
          // and doesn't end the test run.
          await runAgentEntry({ parentPort, env, loadGateway: loadWhenHeard, readWorkbook, exit: resolve });
          resolve("running");
        },
      },
    });
    const helper = shell.processes.fork("agent.js", { serviceName: "agent", env: {}, output: "pipe" });
    for (const message of messages) helper.postMessage(message);
  });
}

// Reporting is on for "1" but not for "true", so the second case expects no report although the
// failure is the same.
test.each([
  { enabled: "1", reports: [{ user: { id: "newest", username: "Ann" }, tags: { process: "agent" } }] },
  { enabled: "true", reports: [] },
])("a gateway that can't be loaded ends with 1, reported under the newest identity: $enabled", async (expected) => {
  const home = mkdtempSync(join(tmpdir(), "korvane-agent-"));
  onTestFinished(() => rmSync(home, { recursive: true }));
  const services = await startLocalServices();
  onTestFinished(() => services.close());
  // Keeps the expected failure out of the test output and records it for the check below.
  const fatal = vi.spyOn(console, "error").mockImplementation(() => {});
  onTestFinished(() => fatal.mockRestore());
  const env = { ...services.env, KORVANE_HOME: home, KORVANE_ERROR_REPORTING_ENABLED: expected.enabled };
  const failure = new Error("No such module");

  // Generation 2 arrives after 3 and must not replace it: the report has to name the account of
  // the highest generation, not of the last message.
  const messages = [identity(0, "first"), identity(3, "newest"), identity(2, "late")];
  expect(await runEntry(env, messages, () => Promise.reject(failure))).toBe(1);
  expect(fatal).toHaveBeenCalledWith("[agent-entry] fatal:", failure);
  await expect.poll(() => services.errorReports(), { timeout: 10_000 }).toMatchObject(expected.reports);
});

test("what the main process posts while the gateway loads still reaches it", async () => {
  const received: unknown[] = [];
  const early = [{ event: "mcp.oauth.callback" }, { type: "shutdown" }];
  // This gateway starts to listen only after both messages have arrived, so it can hear them only
  // if the entry kept them, and in their order.
  await runEntry({}, early, async () => ({
    runGateway: async (parent) => parent.listen(({ data }) => received.push(data)),
  }));
  expect(received).toEqual(early);
});
