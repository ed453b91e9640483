import { openRecord, taggedBy } from "../checkKit.ts";
import * as z from "../z.ts";

export const TestResult = openRecord({
  name: z.string(),
  passed: z.boolean(),
  durationMs: z.number(),
  error: z.string().optional(),
});
export type TestResult = z.infer<typeof TestResult>;

/** What a test run beside the application posts to it, once, at its end. */
export const TestRunResultMessage = taggedBy("type", [
  openRecord({ type: z.literal("test:done"), results: z.array(TestResult) }),
  openRecord({ type: z.literal("eval:done"), results: z.unknown() }),
]);
export type TestRunResultMessage = z.infer<typeof TestRunResultMessage>;
