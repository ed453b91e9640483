/*
 * Runs the sidecar against a test shell whose helper process is played right here, and watches it
 * from outside: through the calls to `fork`, the descriptor file in a temporary folder and the
 * messages the helper hears. The first test walks through start, company changes and shutdown in
 * one go, so each step builds on the state the one before left behind. The second follows one
 * request from the helper to the supervisor surface and back.
 */
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { ParentPort } from "@korvane/shell/helper";
import { createTestShell } from "@korvane/shell/testing";
import { expect, test, vi } from "vitest";
import { createRecordingLogger } from "#shared/logging/recordingLogger.fixture.ts";
import { temporaryFolder } from "../app/temporaryFolder.fixture.ts";
import { LangGraphSidecar } from "./langGraphSidecar.ts";

const ADDRESS = { host: "127.0.0.1", port: 4000, apiUrl: "http://127.0.0.1:4000", studioUrl: "https://studio.example" };
const ACME = { accountId: "ann", companyId: "acme" };
const BOLT = { accountId: "ann", companyId: "bolt" };

/** Each started process tells its address, and ends when it is asked to. */
function startSidecar() {
  const started: ParentPort[] = [];
  const shell = createTestShell({
    helpers: {
      "korvane-langgraph"(parent) {
        started.push(parent);
        parent.on("message", ({ data }) => {
          // The sidecar's `stop` waits for this exit; without it, each restart would hang until
          // the kill after five seconds.
          if (data.type === "shutdown") void shell.test.exitHelper("korvane-langgraph", 0);
        });
        parent.postMessage({ type: "langgraph.ready", ...ADDRESS });
      },
    },
  });
  const fork = vi.spyOn(shell.processes, "fork");
  const korvaneHome = temporaryFolder();
  const sidecar = new LangGraphSidecar({
    processes: shell.processes,
    entryPath: "langgraph.js",
    env: { PATH: "/bin", KORVANE_LANGGRAPH_DEV_USER_ID: "somebody" },
    korvaneHome,
    mainSupervisorIpcSurface: { ensureFreshSession: async () => ({ status: "authenticated", accessToken: "fresh" }) },
    browserMode: { attachBrowserBridgeListener() {} },
    log: createRecordingLogger(),
  });
  const descriptor = join(korvaneHome, "dev/langgraph-sidecar.json");
  const addressOnDisk = () => (existsSync(descriptor) ? JSON.parse(readFileSync(descriptor, "utf8")) : null);
  // One entry per fork, so the list also tells how many processes were started.
  const companies = () => fork.mock.calls.map(([, { env }]) => env.KORVANE_LANGGRAPH_DEV_COMPANY_ID);
  return { sidecar, started, fork, addressOnDisk, companies };
}

test("the sidecar serves one company at a time, and its address is on disk just while it runs", async () => {
  const { sidecar, fork, addressOnDisk, companies } = startSidecar();
  await sidecar.syncContext(ACME);
  expect(fork).not.toHaveBeenCalled();
  sidecar.start();
  sidecar.start();
  await expect.poll(addressOnDisk).toEqual(ADDRESS);
  // The options do hold this variable, so its absence shows that the sidecar strips it before the
  // fork.
  expect(fork.mock.calls[0]?.[1].env).not.toHaveProperty("KORVANE_LANGGRAPH_DEV_USER_ID");

  // The copy is equal but another object: the second call finds the company already recorded and
  // returns, so both together cause one restart.
  await Promise.all([sidecar.syncContext(BOLT), sidecar.syncContext({ ...BOLT })]);
  // Both calls wait for the same exit, and by then ACME is the recorded context. No process
  // without a company appears in between, and the list grows by one.
  await Promise.all([sidecar.syncContext(null), sidecar.syncContext(ACME)]);
  expect(companies()).toEqual(["acme", "bolt", "acme"]);

  await sidecar.shutdown();
  // After the shutdown neither a new context nor a start may fork again, so the count stays at 3.
  await sidecar.syncContext(BOLT);
  sidecar.start();
  expect([addressOnDisk(), sidecar.getConfig(), companies().length]).toEqual([null, null, 3]);
});

test("its agent gets a fresh session from the main process", async () => {
  const { sidecar, started } = startSidecar();
  sidecar.start();
  await expect.poll(() => started).toHaveLength(1);
  const heard: unknown[] = [];
  started[0]?.on("message", ({ data }) => heard.push(data));
  started[0]?.postMessage({
    event: "supervisor.request",
    payload: { action: "ensureFreshSession", requestId: "r1" },
  });
  const payload = { requestId: "r1", ok: true, result: { status: "authenticated", accessToken: "fresh" } };
  await expect.poll(() => heard).toContainEqual({ event: "supervisor.result", payload });
});
