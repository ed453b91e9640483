import { missingSkillsOf } from "@korvane/protocol";
import { ArrowClockwiseIcon } from "@phosphor-icons/react/ArrowClockwise";
import { WarningCircleIcon } from "@phosphor-icons/react/WarningCircle";
import { assertNever } from "#shared/assertNever.ts";
import { chatControlTexts } from "../../../../i18n/chatControlTexts.ts";
import { useTexts, useTranslation } from "../../../../i18n/useTranslation.ts";
import { cn } from "../../../../ui-kit/cn.ts";
import { IconButton } from "../../../../ui-kit/controls/IconButton.tsx";
import type { UiMessage } from "../../../runtime/messages/UiMessage.ts";
import type { ChatSendPayload } from "../../../runtime/requests/ChatSendPayload.ts";
import { trimMessage } from "../../../trimMessage.ts";
import { BiReferenceCard } from "../../chips/BiReferenceCard.tsx";
import { FileChip } from "../../chips/FileChip.tsx";
import { SkillChip } from "../../chips/SkillChip.tsx";
import { CopyMessageButton } from "../CopyMessageButton.tsx";
import { textsOf } from "../layout/messageParts.ts";
import { SentTime } from "../SentTime.tsx";
import { buildUserMessageSegments, type UserMessageSegment } from "./buildUserMessageSegments.ts";
import { attachmentsOf, MessageAttachments } from "./MessageAttachments.tsx";

interface UserMessageBubbleProps {
  message: UiMessage;
  /** What this window sent as the message. */
  payload?: ChatSendPayload;
  failed?: boolean;
  onRetry?: () => void;
}

export function UserMessageBubble({ message, payload, failed = false, onRetry }: UserMessageBubbleProps) {
  const { t } = useTranslation("chat");
  const texts = useTexts(chatControlTexts);
  const files = attachmentsOf(message, payload);
  const segments = buildUserMessageSegments(message, payload);
  const missingSkills = missingSkillsOf(message).map(({ skillId }) => `/${skillId}`);
  const hasBubble = segments.length > 0;
  if (!hasBubble && files.length === 0) return null;

  return (
    // The row of actions lies mostly in the gap below the message, and moves nothing when it shows.
    <div className="group/message -mb-3 flex flex-col items-end">
      <div className="flex w-full flex-col items-end gap-2">
        <MessageAttachments files={files} />
        {hasBubble && (
          <div className="flex max-w-[88%] items-center gap-2">
            {failed && <WarningCircleIcon aria-hidden size={16} weight="fill" className="shrink-0 text-destructive" />}
            <p
              className={cn(
                "surface-sheet wrap-anywhere min-w-0 select-text whitespace-pre-wrap rounded-lg px-3 py-2 text-sm shadow-xs",
                failed && "text-gray-500",
              )}
            >
              {segments.map((segment, index) => (
                // biome-ignore lint/suspicious/noArrayIndexKey: a sent message is never reordered
                <Segment key={index} segment={segment} />
              ))}
            </p>
          </div>
        )}
        {missingSkills.length > 0 && (
          <p className="flex max-w-[88%] items-start gap-1.5 text-muted-foreground text-xs">
            <WarningCircleIcon aria-hidden size={14} weight="fill" className="mt-px shrink-0 text-warning" />
            <span className="wrap-anywhere min-w-0">{texts("skillsMissing", { names: missingSkills.join(", ") })}</span>
          </p>
        )}
      </div>
      <div className="flex h-6 items-center gap-1 opacity-0 focus-within:opacity-100 group-hover/message:opacity-100 [&_button]:size-6">
        {!failed && <SentTime instant={payload?.sentAt ?? message.createdAt?.getTime()} />}
        {failed && onRetry ? (
          <IconButton label={t("message.retry")} onClick={() => onRetry()}>
            <ArrowClockwiseIcon aria-hidden size={16} />
          </IconButton>
        ) : (
          hasBubble && <CopyMessageButton text={trimMessage(textsOf(message).join(""))} />
        )}
      </div>
    </div>
  );
}

function Segment({ segment }: { segment: UserMessageSegment }) {
  switch (segment.type) {
    case "text":
      // Alone, a tab can be so narrow that a price of 29.9 and a stock of 0 read as 29.90.
      return segment.content.split(/(?<=\t)/).map((part, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: as above
        <span key={index} className={index > 0 ? "ps-3" : undefined}>
          {part}
        </span>
      ));
    case "file":
      return <FileChip title={segment.title} mimeType={segment.mimeType} />;
    case "skill":
      return <SkillChip slug={segment.slug} label={`Skill /${segment.slug}`} />;
    case "bi-dashboard":
      return <BiReferenceCard card={segment.card} />;
    default:
      return assertNever(segment);
  }
}
