import { type ChatEventMessage, isActiveSessionStatus } from "@korvane/protocol";
import type { Session } from "../../ground/store/Session.ts";

type Standing = Pick<ChatEventMessage, "readonly" | "canSend" | "canStop" | "submitKind">;

/** What the user may do in the session now. */
export function standingOf({ status, parent, archived }: Session): Standing {
  const readonly = parent !== null;
  const canStop = isActiveSessionStatus(status);
  if (readonly || archived || status === "in_progress")
    return { readonly, canStop, canSend: false, submitKind: "none" };
  return { readonly, canStop, canSend: !canStop, submitKind: canStop ? "clarification_response" : "user_message" };
}
