/*
 * Draws the buttons below an answer and works out which rating is pressed. Like is sent at once,
 * while dislike first opens the dialog that asks for reasons; pressing the active one takes the
 * rating back. Without a ratings context only the copy button remains.
 */
import { ThumbsDownIcon } from "@phosphor-icons/react/ThumbsDown";
import { ThumbsUpIcon } from "@phosphor-icons/react/ThumbsUp";
import { memo, use } from "react";
import { useTranslation } from "../../../../i18n/useTranslation.ts";
import { IconButton } from "../../../../ui-kit/controls/IconButton.tsx";
import { CopyMessageButton } from "../CopyMessageButton.tsx";
import { TurnRatingsContext } from "./useTurnFeedback.ts";

interface AnswerActionsProps {
  turnId: string;
  storedRating: "up" | "down" | undefined;
  text: string;
}

const RATING_BUTTON = "text-gray-500 aria-pressed:text-primary";

/** Like, dislike and copy, below an answer. */
export const AnswerActions = memo(function AnswerActions({ turnId, storedRating, text }: AnswerActionsProps) {
  const { t } = useTranslation("chat");
  // Reading the context redraws the buttons after a rating, when the props are unchanged and
  // `memo` alone would skip them.
  const ratings = use(TurnRatingsContext);
  // A rating that was taken back is held as "unrated" rather than removed. It therefore hides a
  // stored "up", which `??` would otherwise let through.
  const rating = ratings?.given.get(turnId)?.value ?? storedRating;
  const [isLiked, isDisliked] = [rating === "up", rating === "down"];
  return (
    <div className="-ml-1.5 flex">
      {ratings && (
        <>
          <IconButton
            label={t("message.like")}
            aria-pressed={isLiked}
            className={RATING_BUTTON}
            onClick={() => ratings.rate(turnId, isLiked ? "unrated" : "up")}
          >
            <ThumbsUpIcon aria-hidden size={16} weight={isLiked ? "fill" : "regular"} />
          </IconButton>
          <IconButton
            label={t("message.dislike")}
            aria-pressed={isDisliked}
            className={RATING_BUTTON}
            onClick={() => (isDisliked ? ratings.rate(turnId, "unrated") : ratings.askWhy(turnId))}
          >
            <ThumbsDownIcon aria-hidden size={16} weight={isDisliked ? "fill" : "regular"} />
          </IconButton>
        </>
      )}
      <CopyMessageButton text={text} />
    </div>
  );
});
