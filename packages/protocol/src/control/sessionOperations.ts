/*
 * Declares what a control client may ask of chat sessions, from creating them to starting and
 * stopping them. The states and channels come from the chat side, and the params narrow them where
 * a client may not use every value. Actions that leave a session to show answer with the whole
 * session; delete and stop give back only its id.
 */
import { AuthorizationPreference, ChatSessionStatus, SessionChannel } from "../chat/chatStates.ts";
import { maybeText, needsOneField, nonBlankText, openRecord, strictRecord, withRules } from "../checkKit.ts";
import * as z from "../z.ts";
import { ControlListParams, pageOf } from "./listParams.ts";
import { idAnswer, idParams, operation } from "./operation.ts";

/** A session as the control plane tells of it; the chat stream has `ChatSessionDetail`. */
export const ControlSession = openRecord({
  id: z.string(),
  agentId: z.string(),
  channel: SessionChannel,
  sessionKey: maybeText,
  name: z.string(),
  status: ChatSessionStatus,
  authorizationPreference: AuthorizationPreference,
  createdAt: z.string(),
  updatedAt: z.string(),
});
export type ControlSession = z.infer<typeof ControlSession>;

/**
 * A session can be read as "waiting" but not set to it, so `update` excludes that status. The
 * authorization preference has a default in `create` only: in `update`, a default would reset the
 * preference whenever a session is merely renamed.
 */
export const sessionOperations = {
  // A session of the desktop window starts with a chat request instead.
  create: operation(
    strictRecord({
      agentId: nonBlankText,
      channel: SessionChannel.extract(["telegram", "feishu", "cron"]),
      sessionKey: nonBlankText,
      name: nonBlankText.optional(),
      authorizationPreference: AuthorizationPreference.default("request_approval"),
    }),
    ControlSession,
    "NOT_FOUND",
  ),
  get: operation(idParams, ControlSession, "NOT_FOUND"),
  update: operation(
    withRules(
      idParams.extend({
        name: nonBlankText.optional(),
        status: ChatSessionStatus.exclude(["waiting"]).optional(),
        authorizationPreference: AuthorizationPreference.optional(),
      }),
      needsOneField("session.update requires at least one patch field"),
    ),
    ControlSession,
    "NOT_FOUND",
  ),
  delete: operation(idParams, idAnswer, "NOT_FOUND"),
  list: operation(ControlListParams, pageOf(ControlSession)),
  start: operation(idParams, ControlSession, "NOT_FOUND", "INVALID_STATE"),
  stop: operation(idParams, idAnswer, "NOT_FOUND"),
};
