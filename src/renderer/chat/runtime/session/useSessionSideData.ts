/*
 * Fetches what accompanies the thread, each part on its own terms. The context strip is fetched
 * again when streaming ends, suggestions wait until the session is at rest, and skills load only
 * on demand. Feedback goes out as a mutation under the current session id.
 */
import { isActiveSessionStatus } from "@korvane/protocol";
import { useCallback, useEffect, useRef } from "react";
import { useSessionContextStrip, useSessionRecommendation, useSkillList } from "../queries/sessionQueries.ts";
import { useSubmitFeedbackMutation } from "../queries/useSubmitFeedbackMutation.ts";
import type { ChatRuntimeSnapshot } from "../registry/ChatRuntimeHandle.ts";
import type { ChatTransport, FeedbackContext, FeedbackValue, SkillOption } from "../transport/ChatTransport.ts";
import type { SessionDetail } from "../transport/normalizeSessionDetail.ts";
import type { ChatSessionContext } from "./useChatConnection.ts";

/**
 * Keeps the identity of the skills steady until a list has been loaded.
 */
const NO_SKILLS: SkillOption[] = [];

/** What stands beside the thread: the session's files, follow-up suggestions, the skills, and giving feedback. */
export function useSessionSideData(
  transport: ChatTransport,
  context: ChatSessionContext,
  { sessionId, state }: ChatRuntimeSnapshot,
  isStreaming: boolean,
) {
  const { data: contextStrip = null, refetch: refetchStrip } = useSessionContextStrip(transport, sessionId);
  const wasStreaming = useRef(isStreaming);
  // Acts only on the change from streaming to not streaming. The ref starts with the first
  // render's value, so opening an idle session causes no extra fetch here.
  useEffect(() => {
    if (wasStreaming.current && !isStreaming && sessionId) void refetchStrip();
    wasStreaming.current = isStreaming;
  }, [isStreaming, sessionId, refetchStrip]);

  const { activeTurnId: turnId, control, finalizationsByTurnId } = state;
  // Either source may be the first to know of a turn's end, so a finalization in one of them is
  // enough.
  const isTurnOver = !turnId || finalizationsByTurnId.has(turnId) || context.snapshotFinalizationsByTurnId.has(turnId);
  const enabled =
    !isSubAgentSession(context.sessionDetail) && !isActiveSessionStatus(control.sessionStatus) && isTurnOver;
  const suggestions = useSessionRecommendation(transport, sessionId, { enabled });
  // Suggestions left in the cache from before this mount stay hidden until both they and the
  // snapshot have been fetched anew.
  const showsSuggestions = enabled && context.snapshotHydrated && suggestions.isFetchedAfterMount;

  // The query is disabled, so loadSkills has to start it. By default refetch resolves even on
  // failure; throwOnError lets the caller catch it.
  const { data: skills = NO_SKILLS, refetch: refetchSkills } = useSkillList(transport, { enabled: false });
  const loadSkills = useCallback(async () => void (await refetchSkills({ throwOnError: true })), [refetchSkills]);

  const { mutateAsync: rate } = useSubmitFeedbackMutation(transport);
  const submitFeedback = useCallback(
    async (turnId: string, value: FeedbackValue, tags?: string[], reason?: string, context?: FeedbackContext) => {
      // Without a session the call resolves and sends nothing. The context here is the feedback's,
      // not the session's.
      if (sessionId) await rate({ sessionId, turnId, value, tags, reason, context });
    },
    [rate, sessionId],
  );

  return {
    contextStrip,
    contextStripLoaded: contextStrip !== null,
    recommendation: (showsSuggestions && suggestions.data) || null,
    skills,
    loadSkills,
    submitFeedback,
  };
}

function isSubAgentSession(detail: SessionDetail | null): boolean {
  // One of the three marks is enough; a missing detail counts as no sub-agent.
  const { channel, agent, readonlyReason } = detail ?? {};
  return channel === "sub_agent" || agent?.type === "subagent" || readonlyReason === "SUB_AGENT_SESSION";
}
