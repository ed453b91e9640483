import { basename } from "node:path";
import {
  type ApprovalPreviewItem,
  type ApprovalPreviewTarget,
  type ChatRunEventBody,
  type Check,
  check,
  checked,
  isPlainObject,
  type ToolResultPresentation,
  type WaitingCard,
  z,
} from "@korvane/protocol";
import { mapValues, omit, pickBy, uniq } from "es-toolkit";
import type { ContextServices } from "../../ground/context/ContextServices.ts";
import { parsed } from "../../ground/model/gateway/parsed.ts";
import type { TextKey, Wording } from "../../ground/model/wording.ts";
import type { TargetOutcome } from "../../ground/store/ActionExecution.ts";
import type { CompanyStore } from "../../ground/store/CompanyStore.ts";
import type { Leave, Session } from "../../ground/store/Session.ts";
import type { Turn } from "../../ground/store/Turn.ts";
import type { Transcript } from "../turn/Transcript.ts";
import type { PastWork } from "./PastWork.ts";
import type { ToolOutput } from "./ToolOutput.ts";

/**
 * Whose words a tool's result holds. "ours": only Korvane's and the person's own. "mixed": also text from outside.
 * "found": that, too, and the agent may open the addresses in it.
 */
export type Origin = "ours" | "found" | "mixed";

export interface Tool {
  name: string;
  description: string;
  /** The arguments, as a JSON schema. */
  parameters: unknown;
  /** Not part of every request: the model looks it up with `tool_get`, and calls it through `tool_action`. */
  isRare?: boolean;
  /** It changes something, so plan mode doesn't have it. */
  writes?: boolean;
  /** A child session doesn't have it. */
  needsMainSession?: boolean;
  /** "mixed", unless the tool says. */
  resultOrigin?: Origin | ((data: Record<string, unknown>, run: ToolRun) => Origin);
  /** By the user, in the settings: the model doesn't have it meanwhile. */
  isSwitchedOff?(): boolean;
  /** Runs before a call is stored or shown; `prepare` gets what it returns. */
  sealSecrets?(args: Record<string, unknown>): Record<string, unknown>;
  /** Checks the arguments and says what the call would do. Nothing happens yet. */
  prepare(args: unknown, scope: ToolScope): PreparedCall;
}

export interface ToolScope {
  run: ToolRun;
  toolCallId: string;
  /** Relative paths start here: the bound project, else the output folder. */
  workspace: string;
  outputFolder: string;
  past: PastWork;
  runChild(task: ChildTask): Promise<ChildOutcome>;
}

/** The model writes all calls of one answer at once. What ended later than this, it hadn't read by then. */
export const writtenAt = ({ run: { transcript }, toolCallId }: Pick<ToolScope, "run" | "toolCallId">) =>
  transcript.partsOf("tool-call").find((call) => call.toolCallId === toolCallId)?.startedAt ?? "";

/** What a tool may use of the run that calls it. */
export interface ToolRun {
  readonly services: ContextServices;
  /** Throws once the run is over. */
  readonly store: CompanyStore;
  readonly session: Session;
  readonly turn: Turn;
  readonly transcript: Transcript;
  /** Of a sub-agent: the run that waits for it. What the user allows there holds here, too. */
  readonly parent: ToolRun | undefined;
  readonly signal: AbortSignal;
  readonly say: Wording;
  emit(event: ChatRunEventBody): void;
  emitState(): void;
}

export interface ChildTask {
  toolCallId: string;
  description: string;
  prompt: string;
}

export interface ChildOutcome {
  sessionId: string;
  /** "waiting": it needs the user, and goes on at the next call with the same `toolCallId`. */
  status: "completed" | "failed" | "interrupted" | "waiting";
  answer: string;
  failure?: string;
  /** Where its files lie. */
  folder: string;
}

export type PreparedCall = ToolWork | Question;

export interface ToolWork {
  /** Given when the user has to allow the call. */
  operation?: Operation;
  /** The calls after it needn't wait for it. */
  runsAlongside?: boolean;
  /** A rejection becomes the call's failed result. */
  work(): Promise<WorkResult>;
}

export interface WorkResult extends ToolOutput {
  /** Those it made or changed. */
  files?: string[];
  /** The structured view in which the pages draw `data`. */
  shownAs?: ToolResultPresentation["kind"];
  /** It isn't done, and stays open until the user has answered. */
  isWaiting?: boolean;
  /** How each of the operation's targets fared, in their order. The model reads only `data`. */
  targetOutcomes?: TargetOutcome[];
}

/** What the user is shown before allowing a call. */
export interface Operation {
  title: string;
  targets: ApprovalPreviewTarget[];
  /** What the card offers. The narrowest comes first. */
  yeses: { actionId: string; label: string; leave?: Leave }[];
  /** Where a yes to another question would settle this one, too. */
  places: string[];
  /**
   * The same as it stands just before the user is asked. Fails the call when it can't be done as the model meant it, and
   * may find that it is allowed.
   */
  asOfNow?(): Promise<Operation>;
  /** By the session's setting or an earlier yes, so that it is only noted. */
  isAllowed: boolean;
}

export type ShownOperation = Pick<Operation, "title" | "targets">;

export interface Question {
  waitingId: string;
  cards: WaitingCard[];
}

export function defineTool<Args>(
  tool: Omit<Tool, "parameters" | "prepare"> & {
    args: Check<Args>;
    prepare(args: Args, scope: ToolScope): PreparedCall;
  },
): Tool {
  const { args: record, prepare, ...described } = tool;
  const parameters = schemaOf(record);
  return {
    ...described,
    parameters,
    prepare(args, scope) {
      const given = asMeant(args, parameters);
      const said = isPlainObject(given) ? omit(given, REMARKS) : given;
      const misnamed = unknownNamesIn(said, parameters, tool.name).join(" ");
      // A click that names its store in another way would go to the wrong one.
      if (misnamed && (tool.writes || !check(record, given).ok)) throw new Error(`Nothing was done. ${misnamed}`);
      const prepared = prepare(checked(record, given), scope);
      if (!misnamed || "cards" in prepared) return prepared;
      const withNote = (output: WorkResult) => ({ ...output, note: [output.note, misnamed].filter(Boolean).join(" ") });
      return { ...prepared, work: () => prepared.work().then(withNote) };
    },
  };
}

/** Many models add these to any call. They say why it is made or how long it may take, not what it is to do. */
const REMARKS = ["description", "explanation", "reason", "reasoning", "thought", "timeout"];

/** A sentence for each record that has any. Those that keep what they don't list know every name. */
function unknownNamesIn(value: unknown, schema: unknown, place: string): string[] {
  if (!isPlainObject(schema)) return [];
  if (Array.isArray(value)) return uniq(value.flatMap((item) => unknownNamesIn(item, schema.items, place)));
  const { properties, additionalProperties } = schema;
  if (!isPlainObject(value) || !isPlainObject(properties)) return [];
  const unknown = Object.keys(value).filter((name) => value[name] !== null && !Object.hasOwn(properties, name));
  const names = [unknown, Object.keys(properties)].map((list) => list.map((name) => `"${name}"`).join(", "));
  return [
    ...(unknown.length > 0 && !additionalProperties ? [`${place} doesn't know ${names[0]}, only ${names[1]}.`] : []),
    ...Object.keys(properties).flatMap((name) => unknownNamesIn(value[name], properties[name], `"${name}"`)),
  ];
}

/** Some models write "0" for a number, a list as its JSON text, and null for what they don't give. */
function asMeant(value: unknown, schema: unknown): unknown {
  if (!isPlainObject(schema)) return value;
  const { type, properties, items } = schema;
  // Not every service lets them write null where a text may stand.
  if (Array.isArray(type) && /^null$/i.test(`${value}`)) return null;
  if (typeof value === "string" && typeof type === "string" && type !== "string") return parsed(value) ?? value;
  if (Array.isArray(value)) return value.map((item) => asMeant(item, items));
  if (!isPlainObject(value) || !isPlainObject(properties)) return value;
  // Where null means something, there are several types.
  const given = pickBy(value, (inner, name) => inner !== null || typeof Object(properties[name]).type !== "string");
  return mapValues(given, (inner, name) => asMeant(inner, properties[name]));
}

/** Without what is said of every schema, text or number: each request carries it. */
export function schemaOf<Args>(record: Check<Args>): object {
  const { $schema, ...schema } = z.toJSONSchema(record, {
    io: "input",
    override({ jsonSchema }) {
      if (jsonSchema.minLength === 1) delete jsonSchema.minLength;
      if (jsonSchema.maximum === Number.MAX_SAFE_INTEGER) delete jsonSchema.maximum;
    },
  });
  return schema;
}

export function toolsFor(tools: Tool[], session: Session, turn: Turn): Tool[] {
  return tools.filter(
    ({ writes, needsMainSession, isSwitchedOff }) =>
      !(writes && turn.mode === "plan") && !(needsMainSession && session.parent) && !isSwitchedOff?.(),
  );
}

/** An operation on one thing, described by named values. One without a name is told by these alone. */
export function operationOn(title: string, name: string, items: NamedValue[]): ShownOperation {
  return {
    title,
    targets: [{ ...(name && { targetObj: { targetObjName: name } }), targetItemList: previewItems(items) }],
  };
}

type NamedValue = readonly [key: string, name: string, value: string];

/** The card shows its name, which opens it. */
export const previewFile = (path: string, itemName: string) => ({
  type: "file",
  itemKey: path,
  itemName,
  itemValue: basename(path),
});

export function previewItems(items: NamedValue[]): ApprovalPreviewItem[] {
  return items.map(([itemKey, itemName, itemValue], itemSort) => ({ itemKey, itemName, itemValue, itemSort }));
}

/** The cards' names for what many tools are given. Rarer arguments keep their own. */
const ARGUMENT_LABELS: Partial<Record<string, TextKey>> = {
  action: "labels.action",
  command: "labels.command",
  content: "labels.content",
  cron: "labels.cron",
  description: "labels.description",
  files: "labels.files",
  input: "labels.input",
  name: "labels.name",
  requestedSkills: "labels.skills",
  sessionPolicy: "schedule.sessionMode",
  type: "labels.type",
  url: "labels.address",
};

export function namedArguments({ say }: ToolRun, given: object): NamedValue[] {
  return Object.entries(given).flatMap(([key, value]): NamedValue[] => {
    if (value === undefined) return [];
    const label = ARGUMENT_LABELS[key];
    const name = label ? say(label) : key;
    const texts = namedTexts(value);
    if (texts.length > 0) return texts.map(([textName, text]) => [key, `${name}: ${textName}`, text]);
    return [[key, name, typeof value === "string" ? value : JSON.stringify(value)]];
  });
}

/** Such as files by their paths, each of which is to be read as it is. */
function namedTexts(value: unknown): [string, string][] {
  const entries = isPlainObject(value) ? Object.entries(value) : [];
  const texts = entries.filter((entry): entry is [string, string] => typeof entry[1] === "string");
  return texts.length === entries.length ? texts : [];
}
