import { readFileSync } from "node:fs";
import { join } from "node:path";
import { ChatEventMessage, check, checkAgentPortMessage, PagePortMessage } from "@korvane/protocol";
import { failingPathsOf } from "@korvane/protocol/testing";
import { describe, expect, test } from "vitest";
import { ScriptedModel } from "./scripted/ScriptedModel.ts";
import {
  answerFieldsFor,
  RECORDED_WORDS,
  type RecordedWord,
  readRecording,
  recordingPathOf,
  type TurnModel,
  usualAnswersTo,
} from "./testing/index.ts";
import { freshHome, signedInAgent } from "./testing/testAgent.fixture.ts";

const START = Date.parse("2025-06-02T08:00:00Z");
const PIECES_JOINED = 6;

describe.each(RECORDED_WORDS)("the recording of %s", (word) => {
  // A difference is a change of what pages get. If it is meant: npm run record -w packages/agent-core
  test("is what the agent says today", async () => {
    await expect(await record(word)).toMatchFileSnapshot(recordingPathOf(word));
  });

  test("passes the protocol's checks unchanged, and no event does with a field too many or of the wrong kind", () => {
    for (const { dir, message } of readRecording(word)) {
      if (dir === "in") expect(check(PagePortMessage, message)).toMatchObject({ ok: true, value: message });
      else expect(checkAgentPortMessage(message)).toEqual({ ok: true, value: message });
      if (dir === "in" || message.type !== "chat-event") continue;
      const mutated = (fields: object) =>
        failingPathsOf(ChatEventMessage, { ...message, event: { ...message.event, ...fields } });
      expect(mutated({ surplus: 1 })).toEqual(["event"]);
      for (const field of Object.keys(message.event).filter((key) => key !== "value")) {
        expect(mutated({ [field]: -1 })).toEqual([`event.${field}`]);
      }
    }
  });
});

/** The same text every time: ids are counted, and the clock moves only while the model pauses. */
async function record(word: RecordedWord): Promise<string> {
  const home = freshHome();
  let now = START;
  let idCount = 0;
  const pause = async (ms: number) => {
    now += ms;
  };
  const model = withLongerPieces(new ScriptedModel(pause));
  const fixed = { clock: () => now, newId: () => `id-${++idCount}` };
  const { agent } = await signedInAgent({ ...fixed, home, model, faults: "1", recordFolder: home });

  // The first window has chosen the language, which is no part of the run.
  const window = agent.openPort(2);
  const last = await window.run(word, { requestId: "req_1", ...(word === "plan" && { requestedMode: "plan" }) });
  if (last.event.type === "WAITING_REQUESTED") {
    await window.run(null, { requestId: "req_2", ...answerFieldsFor(last), answers: usualAnswersTo(last) });
  }
  await window.snapshot(last.sessionId);
  return readFileSync(join(home, "port-2.jsonl"), "utf8").replaceAll(home, "/agent-home");
}

/** Keeps the files small: an envelope is a hundred times as long as the few characters in it. */
function withLongerPieces(model: TurnModel): TurnModel {
  const respond = model.respond.bind(model);
  model.respond = async function* (input, signal) {
    const chunks = [];
    for await (const chunk of respond(input, signal)) chunks.push(chunk);
    let joined = 0;
    for (const [index, chunk] of chunks.entries()) {
      const next = chunks[index + 1];
      const goesOn = chunk.kind !== "tool" && next?.kind === chunk.kind && ++joined % PIECES_JOINED !== 0;
      if (goesOn) next.delta = chunk.delta + next.delta;
      else yield chunk;
    }
  };
  return model;
}
