import { type Check, CheckError, check } from "@korvane/protocol";
import { annotateError } from "./errorObservations.ts";

/** Checks another party's answer. Its failure is reported as a broken contract, under the record's name. */
export function parseWithContract<Value>(
  record: Check<Value>,
  payload: unknown,
  schema: string,
  context: Record<string, unknown> = {},
): Value {
  const result = check(record, payload);
  if (result.ok) return result.value;
  const { issues } = result;
  const error = new CheckError(issues);
  annotateError(error, {
    stage: "response_contract",
    code: "SCHEMA_PARSE_FAILED",
    kind: "contract_failure",
    context: { ...context, schema, issues, issueCount: issues.length },
  });
  throw error;
}
