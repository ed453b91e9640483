import { TurnActionExecutions } from "../chat/actionExecutions.ts";
import { nonBlankText } from "../checkKit.ts";
import type * as z from "../z.ts";
import { answerForms } from "./answerForms.ts";

// Apart from the other answers: it is the only one that the bridge checks, and the bridge loads in every window.
export const ChatTurnActionExecutionsResult = answerForms(
  "chat-turn-action-executions-result",
  { requestId: nonBlankText, ...TurnActionExecutions.shape },
  { requestId: nonBlankText, sessionId: nonBlankText, turnId: nonBlankText },
);
export type ChatTurnActionExecutionsResult = z.infer<typeof ChatTurnActionExecutionsResult>;
