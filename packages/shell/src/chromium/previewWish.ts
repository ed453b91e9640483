/** What a previewed document wanted from elsewhere: something to show, or to lead the user there after a click. */
export type PreviewWish = { type: "content" } | { type: "link"; url: string };

/** Its name as an event of the document around the preview. */
export const PREVIEW_WISH = "shell-preview-wish";
