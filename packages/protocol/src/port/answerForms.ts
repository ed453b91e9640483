import { ChatError } from "../chat/ChatError.ts";
import { oneOf } from "../checkKit.ts";
import type * as z from "../z.ts";
import { portMessage } from "./portMessage.ts";

/** An answer in its two forms: the success form, or `error` beside the fields that tell whose answer it is. */
export const answerForms = <Type extends string, Success extends z.ZodRawShape, Keys extends z.ZodRawShape>(
  type: Type,
  success: Success,
  keys: Keys,
) => oneOf([portMessage(type, success), portMessage(type, { ...keys, error: ChatError })]);
