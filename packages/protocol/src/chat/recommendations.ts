/*
 * Checks the follow-up prompts of a session, pairing a trimmed, non-blank prompt with an icon from
 * a fixed list. The list here has no set length, while SESSION_RECOMMENDATION_READY in
 * runEvents.ts takes exactly three.
 */
import { nonBlankText, strictRecord, textOrNull } from "../checkKit.ts";
import * as z from "../z.ts";

export const RecommendationIconKey = z.enum([
  "CheckCircle",
  "MagnifyingGlass",
  "ArrowsLeftRight",
  "Scales",
  "ChartLineUp",
  "Lightbulb",
  "PencilSimple",
  "FileText",
  "ListChecks",
  "CalendarDots",
  "RocketLaunch",
  "Lightning",
  "Sparkle",
  "PuzzlePiece",
  "ChartBar",
  "ClockClockwise",
  "Trash",
  "ChatCircleDots",
]);
export type RecommendationIconKey = z.infer<typeof RecommendationIconKey>;

/**
 * An extra key or an unlisted icon name fails the item, and with it the list that holds it.
 */
export const RecommendationItem = strictRecord({ prompt: nonBlankText, icon_key: RecommendationIconKey });
export type RecommendationItem = z.infer<typeof RecommendationItem>;

/** Follow-up prompts offered after a turn. */
export const SessionRecommendation = strictRecord({
  sessionId: nonBlankText,
  latestTurnId: textOrNull,
  recommendations: z.array(RecommendationItem),
});
export type SessionRecommendation = z.infer<typeof SessionRecommendation>;
