import { nonBlankText, strictRecord } from "../checkKit.ts";
import * as z from "../z.ts";

export const ChatError = strictRecord({ code: nonBlankText, message: nonBlankText, retryable: z.boolean() });
export type ChatError = z.infer<typeof ChatError>;
