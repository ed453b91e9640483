/*
 * Draws a conversation from the rows that useThreadLayout makes of the props, with the live status
 * lines and the last error below them. The message thread hands surroundings, ratings, file paths
 * and row keys down through contexts, so the rows get only their body and the retry callback as
 * props. RowBody compares those two by value and skips rows that stayed equal while text streams
 * in. A failed run ends in an error card, whose report opens the same feedback dialog as the
 * ratings do.
 */
import type { RecommendationItem } from "@korvane/protocol";
import { compact, isEqual } from "es-toolkit";
import { memo, type ReactNode, useEffect, useMemo, useRef } from "react";
import { PicturesOf } from "../../../files/useOwnAddress.ts";
import { NamedFiles } from "../../../markdown/linkedFileContexts.ts";
import type { UiMessage } from "../../runtime/messages/UiMessage.ts";
import type { ModelRetryStatus, StreamConnectionStatus } from "../../runtime/state/ChatRuntimeState.ts";
import { ProcessToolLine } from "../tool-lines/lines/ProcessToolLine.tsx";
import { pathOf } from "./artifacts/artifactOrder.ts";
import { ErrorCard } from "./ErrorCard.tsx";
import { FeedbackDialog } from "./feedback/FeedbackDialog.tsx";
import { type SendFeedback, TurnRatingsContext, useTurnFeedback } from "./feedback/useTurnFeedback.ts";
import type { ThreadRow } from "./layout/ThreadRow.ts";
import { isSessionActive } from "./layout/ThreadState.ts";
import { RecommendedQueries } from "./RecommendedQueries.tsx";
import { ModelRetryLine, PlanningLine, ReconnectingLine } from "./statusLines.tsx";
import { type LiveSteps, ThreadContext, type ThreadOpeners } from "./ThreadContext.ts";
import { AssistantTurn } from "./turn/AssistantTurn.tsx";
import { ExecutionHeader } from "./turn/ExecutionHeader.tsx";
import { attachmentsOf } from "./user/MessageAttachments.tsx";
import { ModelSwitchNoticeLine } from "./user/ModelSwitchNoticeLine.tsx";
import { UserMessageBubble } from "./user/UserMessageBubble.tsx";
import { type ThreadContent, useThreadLayout } from "./useThreadLayout.ts";
import { useSteadyCallback, useThreadSurroundings } from "./useThreadSurroundings.ts";

export interface MessageThreadProps extends ThreadContent, ThreadOpeners, LiveSteps {
  stream?: StreamConnectionStatus;
  /**
   * Shown only while the session is active and its turnId equals activeTurnId, so a status left
   * over from an earlier turn draws nothing.
   */
  modelRetry?: ModelRetryStatus | null;
  /**
   * Drawn only in a row whose layout sets offersRecommendations, and only when
   * onRecommendationSelect is given too.
   */
  recommendations?: readonly RecommendationItem[];
  onRecommendationSelect?: (prompt: string) => void;
  onRetry?: () => void;
  onFeedback?: SendFeedback;
  /** What stands below a turn that carried out operations. */
  renderTurnActions?: (turnId: string) => ReactNode;
  /**
   * Takes away retrying, rating and reporting an error. Turn actions and recommendations don't
   * depend on it; a host that wants them gone has to leave out their props.
   */
  readOnly?: boolean;
  timeZone?: string;
}

/**
 * Stands in for a tool call while the layout says that a plan is being generated. It is a constant
 * outside the component, so each render passes the same object.
 */
const PLAN_BEING_WRITTEN = { name: "proposed_plan", state: "input-streaming" };

/** A conversation's messages: what was asked, done and answered. It stands in an element that scrolls. */
export function MessageThread(props: MessageThreadProps) {
  const { messages, modelRetry, runError, failedTurnId, readOnly, recommendations, onRecommendationSelect } = props;
  const { rows, isPlanGenerating, rowsRef } = useThreadLayout(props);
  const surroundings = useThreadSurroundings(messages, props);
  const { ratings, dialog } = useTurnFeedback(props.onFeedback);
  // RowBody gets this callback as a prop, and isEqual compares functions by identity. A new
  // function on each render would therefore draw every row again.
  const onRetry = useSteadyCallback(readOnly ? undefined : props.onRetry);
  const { artifactsMap, payloadMap } = props;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a piece of text brings no new file
  const filePaths = useMemo(() => {
    // Attached files come first, then the artifacts of all turns; compact drops paths that are
    // missing or empty. The list is made anew when the number of messages or one of the two maps
    // changes, so a message replaced in place under the same count doesn't refresh it.
    const attached = messages.flatMap((message) => attachmentsOf(message, payloadMap?.get(message.id)));
    const made = [...(artifactsMap?.values() ?? [])].flat();
    return compact([...attached.map(({ path }) => path), ...made.map(pathOf)]);
  }, [messages.length, payloadMap, artifactsMap]);
  const isActive = isSessionActive(props.sessionStatus);
  useDuplicateIdWarning(messages);

  // Takes the turn first and returns the click handler. Without an errorCode on the error, null is
  // sent.
  const report = (turnId: string) => () =>
    ratings.askWhy(turnId, {
      feedbackSurface: "error_card",
      terminalStatus: "failed",
      errorCode: runError?.errorCode ?? null,
    });

  return (
    <ThreadContext value={surroundings}>
      <TurnRatingsContext value={readOnly ? null : ratings}>
        <div className="mx-auto w-full max-w-3xl p-4">
          {isActive && props.stream?.status === "disconnected" && <ReconnectingLine />}
          {/* A screen reader is not to read out every piece of text. */}
          <div ref={rowsRef} role="log" aria-live="off" className="space-y-4">
            <NamedFiles value={filePaths}>
              {rows.map(({ key, body, resultsOfTurnId, offersRecommendations }) => (
                <div key={key} className="flex flex-col gap-2 empty:m-0">
                  <PicturesOf value={key}>
                    <RowBody body={body} onRetry={onRetry} />
                  </PicturesOf>
                  {resultsOfTurnId && props.renderTurnActions?.(resultsOfTurnId)}
                  {offersRecommendations && recommendations && onRecommendationSelect && (
                    <RecommendedQueries recommendations={recommendations} onSelect={onRecommendationSelect} />
                  )}
                </div>
              ))}
            </NamedFiles>
          </div>
          <div className="mt-3 flex flex-col gap-2 empty:hidden">
            {isPlanGenerating && <ProcessToolLine part={PLAN_BEING_WRITTEN} />}
            {isActive && modelRetry && modelRetry.turnId === props.activeTurnId && <ModelRetryLine {...modelRetry} />}
            {runError && (
              <ErrorCard
                error={runError}
                onRetry={onRetry}
                onReport={failedTurnId && !readOnly ? report(failedTurnId) : undefined}
              />
            )}
          </div>
        </div>
        {dialog && <FeedbackDialog {...dialog} />}
      </TurnRatingsContext>
    </ThreadContext>
  );
}

/** Compared by value, so a piece of text draws only the row that it goes into. */
const RowBody = memo(function RowBody({
  body,
  onRetry,
}: {
  body: ThreadRow["body"];
  onRetry: (() => void) | undefined;
}) {
  // Beyond this return the body is narrowed to the user's message. The lines around its bubble,
  // such as a model switch above it or planning below it, belong to that same row.
  if (body.kind === "turn") return <AssistantTurn {...body} />;
  const { message, payload, failed, modelSwitch, offersRetry, isPlanning, cutOff } = body;
  return (
    <>
      {modelSwitch && <ModelSwitchNoticeLine notice={modelSwitch} />}
      <UserMessageBubble
        message={message}
        payload={payload}
        failed={failed}
        onRetry={offersRetry ? onRetry : undefined}
      />
      {isPlanning && <PlanningLine />}
      {cutOff && <ExecutionHeader execution={cutOff} waiting={false} finalized={false} expanded={false} />}
    </>
  );
}, isEqual);

/**
 * Only warns: messages with a repeated id stay in the list and are drawn as the layout gives them.
 */
function useDuplicateIdWarning(messages: readonly UiMessage[]): void {
  // Lives as long as the mounted thread, so an id is reported once and not again whenever another
  // message arrives.
  const warnedIds = useRef(new Set<string>()).current;
  // biome-ignore lint/correctness/useExhaustiveDependencies: a piece of text brings no new id
  useEffect(() => {
    // Starts empty on each run, because the whole list is walked again. With the ids a, b, a, a,
    // the second a warns and enters warnedIds, and the third is passed over.
    const seen = new Set<string>();
    for (const { id } of messages) {
      if (seen.has(id) && !warnedIds.has(id)) {
        warnedIds.add(id);
        console.warn(
          `[MessageThread] duplicate messageId "${id}" — event-to-message reduction must preserve a single canonical message identity`,
        );
      }
      seen.add(id);
    }
  }, [messages.length, warnedIds]);
}
