import type { Translate } from "../../i18n/i18n.ts";

export const MOODS = ["satisfied", "neutral", "dissatisfied"] as const;
export type Mood = (typeof MOODS)[number];

export interface Screenshot {
  id: string;
  file: File;
}

/** What the user has entered. */
export interface FeedbackDraft {
  name: string;
  mood: Mood | null;
  description: string;
  screenshots: Screenshot[];
}

export const EMPTY_DRAFT: FeedbackDraft = { name: "", mood: null, description: "", screenshots: [] };

export const MAX_NAME_LENGTH = 200;
export const DESCRIPTION_LENGTH = { min: 10, max: 500 };
export const MAX_SCREENSHOTS = 3;
export const SCREENSHOT_TYPES = ["image/jpeg", "image/png", "image/gif"];
const MAX_SCREENSHOT_BYTES = 10 * 1024 * 1024;

/** What each field lacks, if anything. A screenshot is checked before it gets into the draft. */
export function draftErrors({ name, mood, description }: FeedbackDraft, t: Translate) {
  const { length } = description.trim();
  const { min, max } = DESCRIPTION_LENGTH;
  return {
    name: name.trim() === "" && t("feedbackValidationNameRequired"),
    mood: mood === null && t("feedbackValidationMoodRequired"),
    description:
      (length < min && t("feedbackValidationDescriptionMin", { min })) ||
      (length > max && t("feedbackValidationDescriptionMax", { max })),
  };
}

/** The key of the reason for which files that were offered together are all refused. */
export function screenshotRefusal(files: File[]) {
  if (files.some(({ type }) => !SCREENSHOT_TYPES.includes(type))) return "onlyJpgAndPngImagesAreSupported";
  return files.some(({ size }) => size > MAX_SCREENSHOT_BYTES) ? "feedbackScreenshotTooLarge" : null;
}
