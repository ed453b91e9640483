/*
 * Turns the loosely typed results of a turn into records with a fixed shape that the page can draw
 * without further checks. Records are first picked for one execution if an id is given. Each is
 * then read on its own: its targets are brought into one common form, their changes become fields,
 * and a missing status may be derived from the targets. Data of an unexpected type leads to absent
 * or empty parts, so one odd record doesn't cost the others.
 */
import {
  ApprovalPreviewTarget,
  check,
  executionRecordsOf,
  isPlainObject,
  type TurnActionExecutions,
} from "@korvane/protocol";
import { asRecord, firstExactText, firstNumber, type LooseRecord, recordsIn } from "#shared/looseRecords.ts";
import { orderBySortKey } from "../../chat/ui/thread/approvals/previewFields.ts";
import { fieldOfChange, fieldsOfItems, type ResultField } from "./resultFields.ts";

/** One operation. Whatever was blank or of another type is absent. */
export interface ActionRecord {
  executionId?: string;
  name?: string;
  status?: string;
  failureReason?: string;
  /** Absent when the record doesn't list them. */
  targets?: ActionTarget[];
}

export interface ObjectName {
  name?: string;
  objectKey?: string;
}

export interface ActionTarget extends ObjectName {
  status?: string;
  failureReason?: string;
  /** What was changed. They have names of their own only when there are several. */
  objects: (ObjectName & { fields: ResultField[] })[];
}

/** Reads each form in which results come: targets in `contentList`, or in the older `actionObjectList` or `targets`. */
export function readActionRecords(data: TurnActionExecutions["data"], executionId?: string): ActionRecord[] {
  const records = executionRecordsOf(data) ?? [];
  // Only in the form with an `actionList` may the ids be missing altogether. One record with an id
  // or a `contentList` is enough to make the filter apply to all of them.
  const hasNoIds =
    Array.isArray(asRecord(data).actionList) && !records.some((record) => hasContentList(record) || record.executionId);
  const wanted = !executionId || hasNoIds ? records : records.flatMap((record) => partOf(record, executionId));
  return wanted.map(readRecord);
}

/**
 * Asks for the key, not for a usable value: a broken `contentList` still marks the newer form and
 * gives 0 objects instead of an absent list.
 */
const hasContentList = (record: LooseRecord) => Object.hasOwn(record, "contentList");

/**
 * All or nothing: one entry that isn't a plain object empties the whole list.
 */
function contentOf({ contentList }: LooseRecord): LooseRecord[] {
  return Array.isArray(contentList) && contentList.every(isPlainObject) ? contentList : [];
}

/**
 * Returns an array of one or none for `flatMap`. The record is copied with its shorter list
 * because the original belongs to the cached query data and must stay whole for other readers.
 */
function partOf(record: LooseRecord, executionId: string): LooseRecord[] {
  if (!hasContentList(record)) return record.executionId === executionId ? [record] : [];
  const contentList = contentOf(record).filter((entry) => entry.executionId === executionId);
  return contentList.length > 0 ? [{ ...record, contentList }] : [];
}

function readRecord(record: LooseRecord): ActionRecord {
  const targets = resultsOf(record)?.map((result) => readTarget(asRecord(result)));
  // A status of the record's own wins. One is derived only for the newer form.
  const ownStatus = firstExactText(record, "executionStatus");
  return {
    executionId: firstExactText(record, "executionId"),
    name: firstExactText(record, "actionName"),
    status: ownStatus ?? (hasContentList(record) ? aggregateActionStatus(targets) : undefined),
    failureReason: firstExactText(record, "failureReason"),
    targets,
  };
}

/** The record's targets in their older form. */
function resultsOf(record: LooseRecord): unknown[] | undefined {
  // Of the two older fields the first that holds an array counts; if neither does, the targets
  // stay absent. Entries of a `contentList` are sorted and put into the older shape below, so
  // `readTarget` has one form to read.
  if (!hasContentList(record)) return [record.actionObjectList, record.targets].find(Array.isArray);
  return orderBySortKey(contentOf(record), ({ targetObj }) => firstNumber(targetObj, "targetObjSort")).map(
    ({ targetObj, targetItemList, executionStatus, failureReason }) => ({
      actualChanges: { targetObj, targetItemList },
      status: executionStatus,
      failureReason,
    }),
  );
}

/**
 * Targets without a status don't count. If the rest agree, their status is the result. Otherwise
 * "processing" wins, and "completed" beside "failed" gives "partial_completed". "failed" beside
 * "stopped" gives nothing, as no single status fits both.
 */
function aggregateActionStatus(targets: ActionTarget[] = []): string | undefined {
  const statuses = new Set(targets.flatMap(({ status }) => status ?? []));
  if (statuses.size <= 1) return [...statuses][0];
  if (statuses.has("processing")) return "processing";
  return statuses.has("completed") ? "partial_completed" : undefined;
}

function readTarget(result: LooseRecord): ActionTarget {
  // `flat` lets a single change and an array of changes pass the same check. If the check refuses
  // one entry, all are dropped, but the target itself still appears with its name and status.
  const given = check(ApprovalPreviewTarget.array(), [result.actualChanges].flat());
  const entries = given.ok ? orderBySortKey(given.value, ({ targetObj }) => targetObj?.targetObjSort) : [];
  // The name of an only object serves the target when the target has none. With several objects
  // each keeps its own, so no name is shown twice. Change details, if there are any, take the
  // place of these objects.
  const onlyObject = entries.length === 1 ? nameOf(entries[0]) : {};
  const changes = recordsIn(result.changeDetails).map(fieldOfChange);
  const objects = entries.map((entry) => ({ ...(entries.length > 1 && nameOf(entry)), fields: fieldsOfItems(entry) }));
  return {
    name: firstExactText(result, "businessName", "targetName", "name") ?? onlyObject.name,
    objectKey: firstExactText(result, "businessNum", "id") ?? onlyObject.objectKey,
    status: firstExactText(result, "status"),
    failureReason: firstExactText(result, "failureReason"),
    objects: changes.length > 0 ? [{ fields: changes }] : objects,
  };
}

function nameOf({ targetObj }: ApprovalPreviewTarget = {}): ObjectName {
  return { name: firstExactText(targetObj, "targetObjName"), objectKey: firstExactText(targetObj, "targetObjKey") };
}
