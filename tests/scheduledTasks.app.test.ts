import { join } from "node:path";
import { chatRequest } from "@korvane/agent-core/testing";
import { closeDatabase, createDatabase } from "@korvane/db";
import type { InboxEventRecord } from "@korvane/protocol";
import { expect, test, vi } from "vitest";
import { connect, snapshot } from "./chatInWindow.ts";
import { launchKorvane } from "./launchKorvane.ts";
import { reportedCodes } from "./processWatching.ts";

test("a task made in the chat fires by itself, its question is unread, and the answer ends the run", async () => {
  const app = await launchKorvane({ signIn: true, env: { KORVANE_AGENT_SPEED: "0.02" } });
  const { page } = app;
  const control = async <Data>(resource: string, action: string, params = {}) =>
    ((await page.call("agentAPI.control", { resource, action, params })) as { data: Data }).data;
  await connect(app);
  await page.heard("agentAPI.onInboxChanged");
  await page.call("agentAPI.chat.request", chatRequest("cron 0 0 29 2 * ask"));
  await expect.poll(() => control("inbox", "getUnreadCount"), { timeout: 30_000 }).toEqual({ count: 1 });

  // The shortest schedule would take up to a minute, so the stored time is brought forward. Any change re-arms the timer.
  const store = createDatabase(join(app.paths.korvaneHome, "accounts/a1/companies/c1/store.sqlite"));
  const bringForward = "UPDATE cron_task SET state = json_set(state, '$.next.at', ?) RETURNING id";
  const id = store
    .prepare(bringForward)
    .pluck()
    .get(Date.now() + 1_500);
  closeDatabase(store);
  await control("cronTask", "update", { id, name: "Due soon" });

  const questions = { scope: "unread", eventTypes: ["waiting_for_clarification"] };
  const { id: messageId, sessionId } = await vi.waitUntil(
    async () => (await control<{ items: InboxEventRecord[] }>("inbox", "list", questions)).items[0],
    { timeout: 30_000, interval: 200 },
  );
  expect(await page.heard("agentAPI.onInboxChanged")).toContainEqual(
    expect.objectContaining({ reason: "created", messageId }),
  );
  // The other is of the chat that made the task.
  expect(await control("inbox", "getUnreadCount")).toEqual({ count: 2 });
  const runs = async (status: string) =>
    (await control<{ items: unknown[] }>("cronTaskExecution", "list", { status })).items;
  expect(await runs("running")).toMatchObject([{ sessionId, triggerSource: "schedule" }]);

  const { waiting } = (await snapshot(app, sessionId)).detail;
  const answer = { waitingId: waiting?.waitingId, answers: [{ cardId: "period", selectedOptionIds: ["week"] }] };
  await page.call(
    "agentAPI.chat.request",
    chatRequest(null, { sessionId, requestKind: "clarification_response", ...answer }),
  );
  await expect.poll(() => runs("success"), { timeout: 30_000 }).toMatchObject([{ sessionId }]);
  expect(reportedCodes(app)).toEqual([]);
}, 150_000);
