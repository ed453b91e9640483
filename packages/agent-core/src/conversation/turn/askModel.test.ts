import { expect, test } from "vitest";
import { answer } from "../../scripted/Scene.ts";
import { answerIn, storedThread } from "../../testing/index.ts";
import { modelCalling, signedInAgent } from "../../testing/testAgent.fixture.ts";

test("what a model says after a stop is dropped and tracked once, but not when its context is gone", async () => {
  const model = modelCalling();
  model.respond = async function* (_input, signal) {
    yield answer("In time");
    await new Promise((resolve) => signal.addEventListener("abort", resolve));
    yield* [answer(", late"), answer(", later")];
  };
  const { agent, window } = await signedInAgent({ model });
  const { sessionId, turnId, requestId } = await window.send("hello");
  await window.control("session", "stop", { id: sessionId });
  expect(answerIn(storedThread((await window.snapshot(sessionId)).messages), turnId)).toBe("In time");

  await window.send("hello");
  await agent.ask("unloadContext");
  await agent.ask("getState");
  expect(agent.messages.all.filter((message) => "event_name" in message)).toEqual([
    {
      type: "telemetry:track",
      event_name: "chat_late_runtime_event_discarded",
      properties: {
        session_id: sessionId,
        turn_id: turnId,
        request_id: requestId,
        runtime_event_type: "text",
        discard_reason: "turn_cancelled",
      },
    },
  ]);
});

test("a long answer's pieces are joined, none is lost, and one that is left waiting goes out by itself", async () => {
  const model = modelCalling();
  let finish = () => {};
  model.respond = async function* () {
    for (let piece = 0; piece < 2000; piece++) yield answer("12345");
    yield answer("!");
    await new Promise<void>((resolve) => {
      finish = resolve;
    });
    yield answer("?");
  };
  const { window } = await signedInAgent({ model });
  const { sessionId, turnId } = await window.send("hello");
  const stored = async () => answerIn(storedThread((await window.snapshot(sessionId)).messages), turnId);
  await expect.poll(stored).toBe(`${"12345".repeat(2000)}!`);
  finish();
  await expect.poll(stored).toBe(`${"12345".repeat(2000)}!?`);

  const deltas = window.envelopes.flatMap(({ event }) => (event.type === "TEXT_MESSAGE_CONTENT" ? event.delta : []));
  expect(deltas.join("")).toBe(await stored());
  expect(deltas.length).toBeLessThan(400);
});
