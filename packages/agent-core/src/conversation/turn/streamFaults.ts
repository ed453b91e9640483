import { firstWordOf } from "../../ground/model/messageText.ts";
import { ChatRefusal } from "../chat/ChatRefusal.ts";
import type { Run } from "./Run.ts";

const STRIKES_AT_PIECE = 8;
const BREAK_MS = 3_000;

/** What a bad connection would do to a run, by the first word of its input. Only when faults are allowed. */
const FAULTS: Record<string, (run: Run) => void> = {
  gap({ stream }) {
    const lostSeq = stream.lastSeq + 1;
    stream.withholds = ({ seq }) => seq === lostSeq;
  },
  epoch: ({ stream, services }) => stream.beginEpoch(services.surroundings.newId()),
  resync: ({ stream }) => stream.requireResync("sequence-gap"),
  break({ stream, session, turn, services }) {
    const { epoch: streamEpoch, lastSeq } = stream;
    stream.publishControl(session, turn, { type: "STREAM_DISCONNECTED", streamEpoch, resumeAfterSeq: lastSeq });
    stream.withholds = () => true;
    void services.surroundings.pause(BREAK_MS).then(() => {
      stream.withholds = undefined;
      stream.publishControl(session, turn, {
        type: "STREAM_RESUMED",
        streamEpoch,
        recovery: "replay",
        baselineSeq: lastSeq,
      });
      stream.replay(lastSeq);
    });
  },
  crash({ store, services }) {
    store.messages.flush();
    services.surroundings.exit(9);
  },
};

export function playRefusal(input: string): void {
  if (firstWordOf(input) === "refuse") throw new ChatRefusal("PLAYED_REFUSAL", "The agent refused the request", true);
}

export function armStreamFault(run: Run, input: string): void {
  const word = firstWordOf(input);
  if (!Object.hasOwn(FAULTS, word)) return;
  let pieces = 0;
  run.afterText = () => {
    pieces += 1;
    if (pieces === STRIKES_AT_PIECE) FAULTS[word]?.(run);
  };
}
