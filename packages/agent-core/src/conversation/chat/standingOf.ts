import { type ChatEventMessage, isActiveSessionStatus } from "@korvane/protocol";
import type { Session } from "../../ground/store/Session.ts";

type Standing = Pick<ChatEventMessage, "readonly" | "canSend" | "canStop" | "submitKind">;

/** What the user may do in the session now. Archiving is told by the detail alone, since no event follows its end. */
export function standingOf({ status, parent }: Session): Standing {
  const readonly = parent !== null;
  const canStop = isActiveSessionStatus(status);
  if (readonly || status === "in_progress") return { readonly, canStop, canSend: false, submitKind: "none" };
  return { readonly, canStop, canSend: !canStop, submitKind: canStop ? "clarification_response" : "user_message" };
}
