import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { sampleControlParams } from "@korvane/protocol/testing";
import { expect, test } from "vitest";
import { freshHome, signedInAgent } from "../../testing/testAgent.fixture.ts";

test("a question raises the badge in every window; ignoring it stops the session that waits", async () => {
  const { agent, window } = await signedInAgent();
  // A second port stands for another window, which must get the push although the question arose
  // in the first.
  const other = agent.openPort(2);
  const { sessionId } = await window.run("ask");
  const push = await other.messages.find((message) => message.type === "inbox-push" && message);
  expect(push).toMatchObject({ unreadCount: 1, messages: [{ sessionId, eventType: "waiting_for_clarification" }] });

  // Opening the session doesn't settle the question: its entry stays pending until it is ignored.
  await window.control("inbox", "openBySession", { sessionId });
  expect(await window.control("inbox", "list", {})).toMatchObject({ data: { items: [{ inboxStatus: "pending" }] } });
  // The real id is matched and changed, and the unknown one is counted as missing without failing
  // the call.
  expect(await window.control("inbox", "ignore", { ids: [push.messages[0]?.id ?? "", "gone"] })).toMatchObject({
    data: { matched: 1, changed: 1, missing: 1 },
  });
  expect((await window.snapshot(sessionId)).detail.status).toBe("interrupted");
});

test("what happens in the session in focus is not unread, until the focus lapses", async () => {
  // The clock stands still until the test moves it, so the focus can't lapse by itself.
  let now = 0;
  const { window } = await signedInAgent({ clock: () => now });
  const { sessionId } = await window.run("fail");
  await window.control("inboxRuntime", "setFocusedSession", { viewerId: "v", viewerSource: "desktop", sessionId });
  await window.run("todo", { sessionId });
  // After 15 seconds without a renewal the focus no longer holds, so the next run counts as
  // unread.
  now += 15_000;
  await window.run("alert", { sessionId });
  expect(await window.control("inbox", "list", { scope: "unread" })).toMatchObject({
    data: { total: 3, items: [{ eventType: "completed" }, { eventType: "anomaly_alert" }, { eventType: "failed" }] },
  });
});

test("a session's model and the default of new sessions are chosen apart, and only among available ones", async () => {
  const { window } = await signedInAgent();
  const { sessionId } = await window.run("fail", { modelRef: "korvane-swift" });
  await window.control("model", "set", { modelRef: "korvane-deep" });
  const selected = async (params: { sessionId?: string }) => {
    const answer = await window.control("model", "get", params);
    return answer.ok ? answer.data.selectedModel.modelRef : answer.error.code;
  };
  // The new default doesn't touch the session, which keeps the model it was started with.
  expect([await selected({}), await selected({ sessionId }), await selected({ sessionId: "gone" })]).toEqual([
    "korvane-deep",
    "korvane-swift",
    "NOT_FOUND",
  ]);
  expect(await window.control("model", "set", { modelRef: "korvane-retired" })).toMatchObject({
    error: { code: "INVALID_STATE" },
  });
  // Automatic choice takes precedence over the preferred model that was set before.
  await window.control("model", "setAuto", { enabled: true });
  expect(await selected({})).toBe("auto");
  expect(await window.control("model", "list", {})).toMatchObject({ ok: true });
  expect(await window.control("toolPresentation", "get", {})).toMatchObject({ ok: true });
});

test("the skills are those on disk", async () => {
  // An empty folder serves as the runtime, so the one skill written here is all that the list can
  // find.
  const runtimeRoot = freshHome();
  mkdirSync(join(runtimeRoot, "skills", "research"), { recursive: true });
  writeFileSync(join(runtimeRoot, "skills", "research", "SKILL.md"), '---\ndescription: "Finds things"\n---\nLook.');
  const { window } = await signedInAgent({ runtimeRoot });
  expect(await window.control("skill", "list", { scope: "frontend" })).toMatchObject({
    data: [{ name: "research", description: "Finds things", source: "Korvane" }],
  });
  expect(await window.control("skill", "list", { scope: "personal" })).toMatchObject({ data: [] });
});

test("every pair of the protocol is served, or refused for a reason of its own", async () => {
  const { window } = await signedInAgent();
  // Gaps are collected and compared at the end, so one run names all of them.
  const unserved: string[] = [];
  for (const [resource, actions] of Object.entries(sampleControlParams)) {
    for (const [action, params] of Object.entries(actions)) {
      // The loop loses the link between a resource, its actions and their parameters, hence the
      // casts.
      const answer = await window.control(resource as never, action as never, params as never);
      const code = answer.ok ? "" : answer.error.code;
      // Other refusals pass, since sample ids need not exist: `NOT_FOUND`, for one, shows that a
      // handler did look.
      if (/NOT_IMPLEMENTED|INTERNAL_ERROR/.test(code)) unserved.push(`${resource}.${action}: ${code}`);
    }
  }
  expect(unserved).toEqual([]);
});
