/*
 * Lists the codes a refused control request can carry and the error record that holds one of them.
 */
import { openRecord } from "../checkKit.ts";
import * as z from "../z.ts";

/** Callers treat "INVALID_STATE" and "NOT_ALLOWED" as passing, and may try again. */
export const ControlErrorCode = z.enum([
  "INVALID_REQUEST",
  "INVALID_PARAMS",
  "NOT_FOUND",
  "INVALID_STATE",
  "NOT_ALLOWED",
  "NOT_IMPLEMENTED",
  "INTERNAL_ERROR",
  "BOARD_INSTALL_INVALID_REQUEST",
  "BOARD_INSTALL_IN_PROGRESS",
  "BOARD_LIMIT_EXCEEDED",
  "BOARD_INSTALL_CANCELLED",
  "BOARD_INSTALL_CLEANUP_FAILED",
]);
export type ControlErrorCode = z.infer<typeof ControlErrorCode>;

/**
 * A code outside the list fails the check, while `message` may be empty and `details` may hold a
 * value of any shape.
 */
export const AgentControlError = openRecord({
  code: ControlErrorCode,
  message: z.string(),
  details: z.unknown().optional(),
});
export type AgentControlError = z.infer<typeof AgentControlError>;
