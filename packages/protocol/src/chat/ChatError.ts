import * as z from "zod";
import { nonBlankText, strictRecord } from "../checkKit.ts";

export const ChatError = strictRecord({ code: nonBlankText, message: nonBlankText, retryable: z.boolean() });
export type ChatError = z.infer<typeof ChatError>;
