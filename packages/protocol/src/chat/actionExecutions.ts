import {
  anyFields,
  isPlainObject,
  nonBlankText,
  nonNegativeInteger,
  oneOf,
  strictRecord,
  withRules,
} from "../checkKit.ts";
import * as z from "../z.ts";

export const ActionOutcomeSummary = withRules(
  strictRecord({
    totalCount: nonNegativeInteger,
    fullySucceededCount: nonNegativeInteger,
    fullyFailedCount: nonNegativeInteger,
    partiallySucceededCount: nonNegativeInteger,
    processingCount: nonNegativeInteger,
    notExecutedCount: nonNegativeInteger,
    stoppedCount: nonNegativeInteger,
    unknownCount: nonNegativeInteger,
  }),
  ({ totalCount, ...counts }, report) => {
    const sum = Object.values(counts).reduce((total, count) => total + count, 0);
    if (sum !== totalCount) report([], "Action outcome counts must add up to totalCount");
  },
);
export type ActionOutcomeSummary = z.infer<typeof ActionOutcomeSummary>;

/** The results of the operations that a turn carried out. */
export const TurnActionExecutions = strictRecord({
  sessionId: nonBlankText,
  turnId: nonBlankText,
  summary: ActionOutcomeSummary,
  data: oneOf([z.array(z.unknown()), anyFields]),
});
export type TurnActionExecutions = z.infer<typeof TurnActionExecutions>;

type Fields = Record<string, unknown>;

/** Each record is one execution or a group of them. Null when `data` holds no list of plain objects. */
export function executionRecordsOf(data: TurnActionExecutions["data"]): Fields[] | null {
  if (Array.isArray(data)) return asRecordList(data);
  return asRecordList(data.actionList) ?? asRecordList(data.records);
}

function executionsOfRecord(record: Fields): Fields[] {
  return Array.isArray(record.contentList) ? record.contentList.filter(isPlainObject) : [record];
}

/** What is logged in place of the data, which holds the user's business figures. */
export function summarizeTurnActionExecutions(data: TurnActionExecutions["data"]) {
  const records = executionRecordsOf(data);
  return {
    dataShape: Array.isArray(data) ? ("array" as const) : ("object" as const),
    recordCount: records?.length ?? null,
    executions: (records ?? []).flatMap(executionsOfRecord).map((execution) => ({
      executionId: loggable(execution.executionId),
      executionStatus: loggable(execution.executionStatus),
      authorizationStatus: loggable(execution.authorizationStatus),
    })),
  };
}

function asRecordList(value: unknown): Fields[] | null {
  return Array.isArray(value) && value.every(isPlainObject) ? value : null;
}

function loggable(value: unknown): string | null {
  if (value === undefined) return "missing";
  return value === null || typeof value === "string" ? value : "invalid";
}
