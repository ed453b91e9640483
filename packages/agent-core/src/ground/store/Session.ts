import {
  AuthorizationPreference,
  ChatSessionStatus,
  nonBlankText,
  openRecord,
  PageRef,
  PlanReview,
  RecommendationItem,
  SessionChannel,
  SessionProjectBinding,
  TitleSource,
  TodoCard,
  z,
} from "@korvane/protocol";
import { DEFAULT_AGENT_ID } from "./agentDatabases.ts";
import { orNull, storedTime } from "./storedFields.ts";

/** What the person has allowed, where, and until when: "chat", "task" or the answer's id. */
const Leave = openRecord({ act: z.string(), where: z.string(), until: z.string() });
export type Leave = z.infer<typeof Leave>;

/** A session as it is kept. Every field but the id has a fallback, for the rows of the earlier product. */
export const Session = openRecord({
  id: z.string(),
  agentId: nonBlankText.catch(DEFAULT_AGENT_ID),
  channel: SessionChannel.catch("desktop"),
  /** Names the conversation within its channel, for a session that the control plane opened. */
  sessionKey: orNull(z.string()),
  title: nonBlankText.catch("…"),
  titleSource: TitleSource.catch("auto"),
  /** The model has had its one chance to name the session. */
  isTitleSettled: z.boolean().catch(false),
  status: ChatSessionStatus.catch("completed"),
  interruptReason: orNull(z.string()),
  archived: z.boolean().catch(false),
  createdAt: storedTime,
  updatedAt: storedTime,
  authorizationPreference: AuthorizationPreference.catch("request_approval"),
  leaves: z.array(Leave).catch(() => []),
  /** From a page, a file, a service, a paste or a backup. Earlier versions noted nothing, so their chats may hold some. */
  holdsOutsideText: z.boolean().catch(true),
  modelRef: orNull(nonBlankText),
  storeId: orNull(z.string()),
  url: orNull(z.string()),
  pageRefs: z.array(PageRef).catch(() => []),
  project: orNull(SessionProjectBinding),
  /** Null: the session works in its own folder. */
  projectPath: orNull(z.string()),
  /** The call that started this child session. */
  parent: orNull(openRecord({ sessionId: z.string(), turnId: z.string(), toolCallId: nonBlankText.optional() })),
  todoCard: orNull(TodoCard),
  planReview: orNull(PlanReview),
  recommendations: z.array(RecommendationItem).catch(() => []),
});
export type Session = z.infer<typeof Session>;

/** Of the chat that the user has, also for a sub-agent. */
export const mainIdOf = ({ id, parent }: Pick<Session, "id" | "parent">) => parent?.sessionId ?? id;
