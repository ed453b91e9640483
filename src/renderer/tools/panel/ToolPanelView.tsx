/*
 * Puts the replay of one session together: the calls and the position come from useToolPanel, and
 * the active call's header and result are drawn above the timeline. A request to show a certain
 * call is looked up on each render until it is spent, either by showing that call or by a move of
 * the user. The timeline's moves go back to the panel, which holds the position.
 */
import { WrenchIcon } from "@phosphor-icons/react/Wrench";
import { Fragment, useState } from "react";
import en from "#resources/i18n/more/en/replay.json";
import zhCN from "#resources/i18n/more/zh-CN/replay.json";
import { useTexts, useTranslation } from "../../i18n/useTranslation.ts";
import { FailedState } from "../../shell/states/FailedState.tsx";
import { LoadingState } from "../../shell/states/LoadingState.tsx";
import { StatusPanel } from "../../ui-kit/feedback/StatusPanel.tsx";
import { ToolCallHeader } from "./ToolCallHeader.tsx";
import { ToolCallTimeline } from "./ToolCallTimeline.tsx";
import { type ToolPanelCall, toolCallIdsMatch } from "./ToolPanelCall.ts";
import { ToolResultPanel } from "./ToolResultPanel.tsx";
import { type HistorySource, type ToolEventSource, useToolPanel } from "./useToolPanel.ts";

const replayTexts = { en, "zh-CN": zhCN };

interface ToolPanelViewProps {
  transport: HistorySource;
  events: ToolEventSource;
  sessionId: string;
  /** Shown as soon as it is known, once for each `focusRequestId`. */
  focusToolCallId?: string;
  focusRequestId?: string;
}

export function ToolPanelView({ transport, events, sessionId, focusToolCallId, focusRequestId }: ToolPanelViewProps) {
  const { t } = useTranslation("chat");
  const replayText = useTexts(replayTexts);
  const panel = useToolPanel(transport, sessionId, events);
  // Both parts count, so asking for the same call again under a new focusRequestId is a new
  // request: "r2 b" differs from "r1 b".
  const request = `${focusRequestId} ${focusToolCallId}`;
  const [consumedRequest, setConsumedRequest] = useState<string>();
  // Stands below the hooks, which must run in the same order on each render. Nothing is looked up
  // while loading, so a request waits for the calls.
  if (panel.loading) return <LoadingState className="h-full" />;

  // While drawing, so that no other call is drawn first.
  const wantedIndex = focusToolCallId && request !== consumedRequest ? indexOf(panel.toolCalls, focusToolCallId) : -1;
  // Setting state while drawing makes React draw again at once, and the spent request keeps that
  // second pass out of this branch. A call that isn't known yet gives -1: nothing is spent, and a
  // later render tries again.
  if (wantedIndex >= 0) {
    setConsumedRequest(request);
    panel.setActiveIndex(wantedIndex);
  }

  const call = panel.activeToolCall;
  // A failed history takes over the page only when there is no call to show.
  if (!call && panel.hasFailed)
    return <FailedState className="h-full" title={replayText("loadFailed")} onRetry={panel.reload} />;
  if (!call) return <StatusPanel className="h-full" icon={<WrenchIcon />} title="No tool calls yet" />;

  /** Where the user has gone holds over a request that is still waiting for its call. */
  const byUser =
    <Args extends unknown[]>(move: (...args: Args) => void) =>
    (...args: Args) => {
      // With no request at all this stores "undefined undefined", which blocks nothing, because
      // the lookup also needs a focusToolCallId.
      setConsumedRequest(request);
      move(...args);
    };
  // The key on the fragment builds the header and the result anew for each call, so state held
  // inside them, such as the sorting of a table, isn't carried over to the next call.
  return (
    <div data-slot="replay" className="flex h-full flex-col pb-6 text-sm">
      <h1 className="page-x pt-5 pb-4 font-semibold text-xl">{t("toolPanel.title")}</h1>
      <div className="flex min-h-0 flex-1 flex-col px-6">
        <Fragment key={call.toolCallId}>
          <ToolCallHeader call={call} />
          <ToolResultPanel call={call} />
        </Fragment>
        <ToolCallTimeline
          total={panel.toolCalls.length}
          activeIndex={panel.activeIndex}
          isRealTime={panel.isRealTime}
          onSelect={byUser(panel.setActiveIndex)}
          onStepBack={byUser(panel.stepBack)}
          onStepForward={byUser(panel.stepForward)}
          onRealTime={byUser(panel.goToRealTime)}
        />
      </div>
    </div>
  );
}

/**
 * An exact id wins wherever it stands: when b is sought, a later b is taken over an earlier
 * turn:b, which would match only loosely. Gives -1 when neither is there.
 */
function indexOf(calls: ToolPanelCall[], id: string): number {
  const exact = calls.findIndex(({ toolCallId }) => toolCallId === id);
  return exact >= 0 ? exact : calls.findIndex(({ toolCallId }) => toolCallIdsMatch(toolCallId, id));
}
