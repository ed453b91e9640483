import { nonBlankText, openRecord, positiveInteger } from "../checkKit.ts";
import * as z from "../z.ts";

/** The agent asks for a copy of a picture within these limits. Only a window can draw one. */
export const LightCopyRequest = openRecord({
  event: z.literal("picture.light-copy"),
  payload: openRecord({
    requestId: nonBlankText,
    path: nonBlankText,
    longestSide: positiveInteger,
    mostBytes: positiveInteger,
  }),
});
export type LightCopyRequest = z.infer<typeof LightCopyRequest>;

export const LightCopyResult = openRecord({
  event: z.literal("picture.light-copy-result"),
  payload: openRecord({ requestId: nonBlankText, jpegBase64: nonBlankText.nullable() }),
});
export type LightCopyResult = z.infer<typeof LightCopyResult>;
