/*
 * Checks that signing in, switching, refreshing and signing out cope with an agent that is
 * starting, busy or frozen. Signals to the agent's process bring about these states, and
 * launchSignedIn gives the process id they need. The tests share one application, which is put
 * back to the first company between them.
 */
import { makeChatRequest } from "@korvane/protocol/testing";
import { expect, test } from "vitest";
import type { AgentProcessState } from "#shared/agent/agentStates.ts";
import { ANN, ANN_AT_BETA, expectEverybodyOn, WANG } from "./expectEverybodyOn.ts";
import type { Korvane } from "./launchKorvane.ts";
import { reportedCodes } from "./processWatching.ts";
import { shareKorvane } from "./shareKorvane.ts";

/** How long the main process waits for one answer of the agent. */
const REQUEST_TIMEOUT_MS = 30_000;

const agentState = ({ page }: Korvane): Promise<AgentProcessState> => page.call("agentAPI.getContextState");

const launch = shareKorvane({ signIn: true });

async function launchSignedIn() {
  const app = await launch();
  await expectEverybodyOn(app, ANN);
  // Waits for the connection before the process id is read, so that the tests begin with an agent
  // that has finished starting.
  await expect.poll(() => app.page.call("agentAPI.getTransportState")).toMatchObject({ status: "connected" });
  return { app, pid: Number((await agentState(app)).pid) };
}

test("a company switch asked of an agent that is still starting goes through", async () => {
  const { app, pid } = await launchSignedIn();
  process.kill(pid, "SIGKILL");
  // While there is no process the old id stands in for the missing one, so polling goes on until a
  // new one exists. The short interval catches the new agent early in its start.
  await expect.poll(async () => (await agentState(app)).pid ?? pid, { interval: 5 }).not.toBe(pid);
  const starting = Number((await agentState(app)).pid);
  // Freezing it keeps it in its start until the switch has got as far as the agent.
  process.kill(starting, "SIGSTOP");
  const switching = app.page.call("authAPI.switchCompany", { companyId: "c2" });
  await expect.poll(() => app.page.call("authAPI.getCompanySwitchDiagnostic")).toMatchObject({ stage: "agent_switch" });
  process.kill(starting, "SIGCONT");

  expect(await switching).toMatchObject({ status: "switched" });
  await expectEverybodyOn(app, ANN_AT_BETA);
  // The kill is reported once, and the delayed switch adds no error of its own.
  await expect.poll(() => reportedCodes(app)).toEqual(["AGENT_PROCESS_LOST"]);
});

test("a run that has outlived its session doesn't keep the next person from signing in", async () => {
  const { app } = await launchSignedIn();
  await app.page.heard("agentAPI.chat.onEvent");
  await app.page.call("agentAPI.chat.request", makeChatRequest({ input: "slow" }));
  // The first event shows that the run is under way before its session is taken away.
  await expect.poll(() => app.page.heard("agentAPI.chat.onEvent")).not.toEqual([]);
  // Suspending the company makes the next refresh end the session while the run goes on.
  app.services.patchState({ companies: { c1: { status: "suspended" } } });
  expect(await app.page.call("authAPI.ensureFreshSession", { forceRefresh: true })).toMatchObject({
    status: "expired",
  });

  // Signs in to the other company, as c1 is still suspended.
  await app.signIn({ company: "c2" });
  await expectEverybodyOn(app, ANN_AT_BETA);
});

test("a frozen agent holds up neither a refresh nor a sign-out, and catches up when it wakes", async () => {
  const { app, pid } = await launchSignedIn();
  process.kill(pid, "SIGSTOP");
  const startedAt = performance.now();
  await app.page.call("authAPI.ensureFreshSession", { forceRefresh: true });
  await app.page.call("authAPI.logout");
  // Staying below the limit for one answer shows that neither call sat out a full wait for the
  // frozen agent.
  expect(performance.now() - startedAt).toBeLessThan(REQUEST_TIMEOUT_MS);

  process.kill(pid, "SIGCONT");
  // Only now can the agent be asked as well, and it has to have caught up with the sign-out it
  // slept through.
  await expectEverybodyOn(app, null);
  await app.signIn({ account: "a2" });
  await expectEverybodyOn(app, WANG);
}, 120_000);
