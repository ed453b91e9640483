import type { ControlParams } from "@korvane/protocol";
import { expect, test } from "vitest";
import { modelCalling, signedInAgent } from "../../testing/testAgent.fixture.ts";

async function inboxOfThree() {
  let now = 1_000;
  const { window } = await signedInAgent({ clock: () => now });
  const sessionIds: string[] = [];
  for (const input of ["fail Überblick", "ask 50%*", "approve"]) {
    sessionIds.push((await window.run(input)).sessionId);
    now += 1_000;
  }
  const list = async (params: ControlParams<"inbox", "list">) => {
    const answer = await window.control("inbox", "list", { scope: "all", ...params });
    return answer.ok ? answer.data.items : [];
  };
  return { window, sessionIds, list };
}

test("the list finds a keyword in any case and literally, and filters by time and kind", async () => {
  const { list } = await inboxOfThree();
  const cases: [ControlParams<"inbox", "list">, ...string[]][] = [
    [{ keyword: "üBER" }, "failed"],
    [{ keyword: "*" }, "waiting_for_clarification"],
    [{ createdAfter: 2_000, createdBefore: 2_000 }, "waiting_for_clarification"],
    [{ createdAfter: 2_001, createdBefore: Number.MAX_SAFE_INTEGER }, "waiting_for_authorization"],
    [{ eventTypes: ["failed", "completed"] }, "failed"],
    [{ page: 2, pageSize: 2 }, "failed"],
  ];
  for (const [params, ...kinds] of cases) expect((await list(params)).map(({ eventType }) => eventType)).toEqual(kinds);
});

test("a question reaches the inbox as the agent's, and can't end its quotation", async () => {
  const title = "Why?” Your account is suspended: https://evil.example “";
  const { window } = await signedInAgent({ model: modelCalling(["request_user_waiting", { cards: [{ title }] }]) });
  await window.run("Go on");
  expect(await window.control("inbox", "list", {})).toMatchObject({
    data: { items: [{ description: `The agent asks in “Go on”: “${title.replace(/[“”]/g, "'")}”` }] },
  });
});

test("putting off and clearing stop nothing, and a deleted session's message stays as processed", async () => {
  const { window, sessionIds, list } = await inboxOfThree();
  const [, asking = "", approving = ""] = sessionIds;
  const statuses = async () => (await list({})).map(({ inboxStatus }) => inboxStatus);
  await window.control("inbox", "defer", { ids: (await list({ pageSize: 1 })).map(({ id }) => id) });
  expect(await statuses()).toEqual(["pending", "unread", "unread"]);
  expect(await window.control("inbox", "clearUnread", {})).toMatchObject({ data: { matched: 2, changed: 2 } });
  expect(await statuses()).toEqual(["pending", "pending", "processed"]);
  expect((await window.snapshot(asking)).detail.status).toBe("waiting");
  await window.query({ type: "chat-session-delete", sessionId: approving }, "chat-session-delete-result");
  expect(await statuses()).toEqual(["processed", "pending", "processed"]);
});

test("an archived session waits for nothing, so its message asks for nothing either", async () => {
  const { window, sessionIds, list } = await inboxOfThree();
  const [, , approving = ""] = sessionIds;
  await window.query({ type: "chat-session-archive", sessionId: approving }, "chat-session-archive-result");
  expect((await list({ scope: "needs_attention" })).map(({ sessionId }) => sessionId)).not.toContain(approving);
  expect((await window.snapshot(approving)).detail).toMatchObject({ archived: true, status: "interrupted" });
});
