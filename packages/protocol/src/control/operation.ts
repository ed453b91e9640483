import { nonBlankText, openRecord, strictRecord } from "../checkKit.ts";
import * as z from "../z.ts";
import type { ControlErrorCode } from "./controlErrors.ts";

export interface ControlOperation<Params extends z.ZodType = z.ZodType, Answer extends z.ZodType = z.ZodType> {
  params: Params;
  answer: Answer;
  /** The refusals to expect. Any action may also end in INVALID_PARAMS, NOT_IMPLEMENTED or INTERNAL_ERROR. */
  errors: readonly ControlErrorCode[];
}

export function operation<Params extends z.ZodType, Answer extends z.ZodType>(
  params: Params,
  answer: Answer,
  ...errors: ControlErrorCode[]
): ControlOperation<Params, Answer> {
  return { params, answer, errors };
}

/** Still has to be sent, as `{}`. */
export const noParams = strictRecord({});
export const idParams = strictRecord({ id: nonBlankText });
export const idAnswer = openRecord({ id: z.string() });
