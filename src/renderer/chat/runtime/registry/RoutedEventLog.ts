import type { ChatEventMessage } from "@korvane/protocol";
import type { Logger } from "#shared/logging/Logger.ts";
import { routeOf } from "./chatEventLog.ts";

const GATHER_MS = 1000;

/** Events of one type that are numbered one after the other. */
interface Stretch {
  type: string;
  firstSeq: number;
  lastSeq: number;
}

interface Gathered {
  route: ReturnType<typeof routeOf>;
  stretches: Stretch[];
}

/**
 * Tells of every routed event, a second's worth in one entry. The shell carries each console entry to the main
 * process, which costs a page some thirty times as much as folding an event does.
 */
export class RoutedEventLog {
  private readonly gathered: Gathered[] = [];
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly log: Logger) {}

  note(envelope: ChatEventMessage): void {
    const { seq, event } = envelope;
    const { stretches } = this.gatheredFor(envelope);
    const last = stretches.at(-1);
    if (last?.type === event.type && last.lastSeq === seq - 1) last.lastSeq = seq;
    else stretches.push({ type: event.type, firstSeq: seq, lastSeq: seq });
    this.timer ??= setTimeout(() => this.flush(), GATHER_MS);
  }

  /** A line for each request: "RUN_STARTED 1, TEXT_MESSAGE_CONTENT 2-40", then the route of the first of them. */
  flush(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    const lines = this.gathered
      .splice(0)
      .map(({ route, stretches }) => `${stretches.map(describeStretch).join(", ")} ${JSON.stringify(route)}`);
    if (lines.length > 0) this.log.debug("[chat-agui] received", lines.join("\n"));
  }

  private gatheredFor(envelope: ChatEventMessage): Gathered {
    const { requestId, sessionId, turnId, streamEpoch = null } = envelope;
    const held = this.gathered.findLast(
      ({ route }) =>
        route.requestId === requestId &&
        route.sessionId === sessionId &&
        route.turnId === turnId &&
        route.streamEpoch === streamEpoch,
    );
    if (held) return held;
    const begun = { route: routeOf(envelope), stretches: [] };
    this.gathered.push(begun);
    return begun;
  }
}

function describeStretch({ type, firstSeq, lastSeq }: Stretch): string {
  return firstSeq === lastSeq ? `${type} ${firstSeq}` : `${type} ${firstSeq}-${lastSeq}`;
}
