import { parseProposedPlan } from "@korvane/protocol";
import { use } from "react";
import { assertNever } from "#shared/assertNever.ts";
import { PicturesOf } from "../../../../files/useOwnAddress.ts";
import { useTranslation } from "../../../../i18n/useTranslation.ts";
import { ChatMarkdown } from "../../../../markdown/ChatMarkdown.tsx";
import { ProcessToolTimeline } from "../../tool-lines/lines/ProcessToolTimeline.tsx";
import { ToolCallList } from "../../tool-lines/lines/ToolCallList.tsx";
import { ApprovalHistoryCard } from "../approvals/ApprovalHistoryCard.tsx";
import { ArtifactList } from "../artifacts/ArtifactList.tsx";
import { AnswerActions } from "../feedback/AnswerActions.tsx";
import { textsOf } from "../layout/messageParts.ts";
import type { PlanFacts, ShownMessage } from "../layout/ThreadRow.ts";
import { PlanCard } from "../plan/PlanCard.tsx";
import { SubAgentActivity } from "../sub-agents/SubAgentActivity.tsx";
import { ThreadContext } from "../ThreadContext.ts";
import { ReasoningBlock } from "./ReasoningBlock.tsx";
import type { MessageBlock } from "./toMessageBlocks.ts";

interface AssistantMessageProps extends ShownMessage {
  blocks: MessageBlock[];
  /** Its turn has ended, and it isn't the answer. */
  isPastWork: boolean;
}

export function AssistantMessage({
  message,
  turnId,
  blocks,
  isPastWork,
  streaming,
  sessionTerminal,
  plan,
  artifacts,
  offersActions,
}: AssistantMessageProps) {
  const { onToolCallClick, onOpenFile, onOpenSubAgent } = use(ThreadContext);

  const planIn = (block: MessageBlock) =>
    plan && block.kind === "text" ? parseProposedPlan(block.content, plan.runFinished).plan : null;
  // The agent, too, takes the last one for its plan.
  const shownPlan = blocks.findLast(planIn);
  const copied = (shownPlan && planIn(shownPlan)?.markdown) ?? textsOf(message).join("\n\n");

  function draw(block: MessageBlock) {
    switch (block.kind) {
      case "text":
        if (plan)
          return (
            <PlanText
              text={block.content}
              messageId={message.id}
              isHidden={isPastWork || block !== shownPlan}
              {...plan}
            />
          );
        return (
          <div className="min-w-0">
            <ChatMarkdown keepsLines isAnimating={streaming} tone={isPastWork ? "execution" : "default"}>
              {block.content}
            </ChatMarkdown>
          </div>
        );
      case "reasoning":
        return (
          <ReasoningBlock steps={block.steps} streaming={streaming} isOver={block.isFollowed || sessionTerminal} />
        );
      case "tools":
        return <ToolCallList parts={block.parts} onToolCallClick={onToolCallClick} />;
      case "tool-search":
        return <ProcessToolTimeline tools={block.calls} onToolCallClick={onToolCallClick} />;
      case "sub-agents":
        return <SubAgentActivity entries={block.entries} onOpen={onOpenSubAgent} />;
      case "approval":
        return <ApprovalHistoryCard approval={block.approval} />;
      default:
        return assertNever(block);
    }
  }

  return (
    <>
      {blocks.map((block) => (
        // A chart that is made anew later in the turn leaves the earlier one as it was.
        <PicturesOf key={block.key} value={`${message.id} ${block.key}`}>
          {draw(block)}
        </PicturesOf>
      ))}
      <ArtifactList artifacts={artifacts} onOpenFile={onOpenFile} />
      {offersActions && turnId && (
        <AnswerActions turnId={turnId} storedRating={message.feedback?.value} text={copied} />
      )}
    </>
  );
}

interface PlanTextProps extends PlanFacts {
  text: string;
  messageId: string;
  /** Once the run is over, its plan doesn't show here. */
  isHidden: boolean;
}

/** In plan mode a text shows as its plan's card or, once it is sure to hold none, as itself. */
function PlanText({
  text,
  messageId,
  isHidden,
  turnFinalized,
  runFinished,
  editable,
  readSessionPlanDocument,
}: PlanTextProps) {
  const { t } = useTranslation("chat");
  const { onOpenPlan } = use(ThreadContext);
  const { body, plan, generating } = parseProposedPlan(text, runFinished);
  if (!plan) return turnFinalized && !generating && body ? <ChatMarkdown keepsLines>{body}</ChatMarkdown> : null;
  if (isHidden && runFinished) return null;

  const title = plan.title || t("planCard.untitled");
  const opened = { sourceMessageId: messageId, markdown: plan.markdown, title, editable, readSessionPlanDocument };
  return <PlanCard title={title} editable={editable} onOpen={() => onOpenPlan?.(opened)} />;
}
