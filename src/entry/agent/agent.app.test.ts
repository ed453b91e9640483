/*
 * Runs the built agent in processes of its own and ends them by a kill, a shutdown message or a
 * missing setting. The first test starts three agents in turn on one home, so each later one shows
 * what its predecessor had stored. What the window received live is compared with what a fresh
 * process reads back.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { answerIn, liveThread, storedThread } from "@korvane/agent-core/testing";
import { assertDatabaseIntegrity } from "@korvane/db";
import { expect, onTestFinished, test } from "vitest";
import { forkAgent } from "./forkAgent.fixture.ts";

function start(env: Record<string, string>) {
  const forked = forkAgent(env);
  onTestFinished(forked.stop);
  return forked;
}

test("a kill in mid-answer keeps the text so far and a sound store; a shutdown keeps all of it", async () => {
  const home = mkdtempSync(join(tmpdir(), "korvane-agent-"));
  onTestFinished(() => rmSync(home, { recursive: true }));
  const killed = start({ KORVANE_HOME: home });
  const before = await killed.agent.signIn();
  const { sessionId, turnId } = await before.send("slow");
  const early = await before.until("TEXT_MESSAGE_CONTENT");
  // By the agent's own clock, so that a busy machine changes nothing.
  const isLater = ({ timestamp }: { timestamp: string }) => Date.parse(timestamp) > Date.parse(early.timestamp) + 1_000;
  // Waits for at least two envelopes sent over a second after the first text, so that the kill
  // falls well after the stretch compared below.
  await expect.poll(() => before.envelopes.filter(isLater).length).toBeGreaterThan(1);
  process.kill(killed.helper.pid ?? Number.NaN, "SIGKILL");
  // 128 plus 9, the number of SIGKILL.
  expect(await killed.exited).toBe(137);
  assertDatabaseIntegrity(join(home, "accounts/account-1/companies/company-1/store.sqlite"));

  const restarted = start({ KORVANE_HOME: home });
  const after = await restarted.agent.signIn();
  const { messages, detail } = await after.snapshot(sessionId);
  const kept = answerIn(storedThread(messages), turnId);
  // Only text sent within 700 ms of the first piece has to have survived. Later pieces may be lost
  // to the kill, so the stored answer is cut to this length before the two are compared.
  const sentEarly = answerIn(
    liveThread(before.envelopes.filter(({ timestamp }) => Date.parse(timestamp) < Date.parse(early.timestamp) + 700)),
    turnId,
  );
  expect([detail.status, kept.slice(0, sentEarly.length)]).toEqual(["interrupted", sentEarly]);

  await Promise.all([after.send("slow", { sessionId }), after.until("TEXT_MESSAGE_CONTENT")]);
  // Sent while the slow answer is still running, so the agent has to finalize the turn as
  // interrupted before it exits with 0.
  restarted.helper.postMessage({ type: "shutdown" });
  expect(await restarted.exited).toBe(0);
  expect(after.envelopes.at(-1)?.event).toMatchObject({ type: "TURN_FINALIZED", status: "interrupted" });
  const last = await (await start({ KORVANE_HOME: home }).agent.signIn()).snapshot(sessionId);
  // Unlike after the kill, the whole thread must match: the messages stored before, and everything
  // that the second agent sent on top of them.
  expect(storedThread(last.messages)).toEqual(liveThread(after.envelopes, storedThread(messages)));
});

test("without a home it says why and ends with the code that means: don't restart", async () => {
  const { helper, exited } = start({});
  expect(await text(helper.stderr ?? process.stdin)).toContain("[agent-entry] fatal: Error: KORVANE_HOME is not set");
  expect(await exited).toBe(1);
});
