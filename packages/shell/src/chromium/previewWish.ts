/**
 * What a previewed document wanted from elsewhere: something to show, or to lead the user there after a press. At its
 * "departure" it was about to go there itself, and has to be loaded again.
 */
export type PreviewWish = { type: "content" } | { type: "link" | "departure"; url: string };

/** Its name as an event of the document around the preview. */
export const PREVIEW_WISH = "shell-preview-wish";
