import type { ChatRunEventBody } from "@korvane/protocol";
import type { Session } from "../../ground/store/Session.ts";
import type { TurnServices } from "./TurnServices.ts";

/** Sends an event that belongs to no run, in the name of the session's latest turn unless another is given. */
export function announce(
  { store, streams }: TurnServices,
  session: Session,
  event: ChatRunEventBody,
  turn = store.turns.latestOf(session.id),
): void {
  if (turn) streams.of(session.id).publish(session, turn, event);
}
