/*
 * Reads and saves the user's personalization fields, memory flags and stored memories by asking
 * the agent. The exported functions build a typed request and hand it to `ask`, directly or
 * through `savePersonalization`; `ask` logs the exchange, sends it with `callAgentControl` and
 * passes failures on. Where a function reports telemetry, it does so after the awaited request, so
 * a refused change leaves no event. Nothing is cached here between calls.
 */
import {
  type Check,
  type ControlActionOf,
  type ControlCall,
  controlOperations,
  type MemoryItem,
  maybeText,
  openRecord,
  type PersonalizationLanguage,
  type PersonalizationStyle,
  z,
} from "@korvane/protocol";
import { callAgentControl } from "../../../shell/operations/callAgentControl.ts";
import { trackTelemetryEvent } from "../../../telemetry/trackTelemetryEvent.ts";

// What the agent keeps of the user's wishes and memories. Every function here rejects when the agent refuses.

export type PersonalizationField = "instructions" | "language" | "style";

const MEMORY_PAGE_SIZE = 100;
/** After the name of a request in the log: when it is sent, answered and refused. */
const LOG_MARKS = { personalization: ["", " result", " failed"], memory: [" →", " ←", " ✗"] } as const;

const { memory } = controlOperations;
/**
 * The answer as a whole may be null or undefined, which readPersonalization turns into an empty
 * string, just as it does a missing value.
 */
const FieldAnswer = openRecord({ value: maybeText }).nullish();

export async function readPersonalization(field: PersonalizationField): Promise<string> {
  const answer = await ask({ resource: "personalization", action: "get", params: { field } }, FieldAnswer, { field });
  return answer?.value ?? "";
}

export async function saveInstructions(value: string): Promise<void> {
  await savePersonalization({ field: "instructions", value });
  trackTelemetryEvent("settings_instructions_saved", {});
}

export async function saveResponseLanguage(value: PersonalizationLanguage): Promise<string> {
  await savePersonalization({ field: "language", value });
  trackTelemetryEvent("settings_response_language_saved", { response_language: value });
  return value;
}

export async function saveResponseStyle(value: PersonalizationStyle): Promise<string> {
  await savePersonalization({ field: "style", value });
  trackTelemetryEvent("settings_response_style_saved", { response_style: value });
  return value;
}

/** The agent both recalls memories and saves new ones. */
export async function readMemoryEnabled(): Promise<boolean> {
  const request = { resource: "memory", action: "getFlags", params: {} } as const;
  const { recallEnabled, extractEnabled } = await ask(request, memory.getFlags.answer);
  // Recall on with extraction off counts as off, since the page has one switch for the two.
  return recallEnabled && extractEnabled;
}

export async function saveMemoryEnabled(enabled: boolean): Promise<boolean> {
  // Both flags are sent alike, because readMemoryEnabled gives true only when both are set.
  const flags = { recallEnabled: enabled, extractEnabled: enabled };
  await ask({ resource: "memory", action: "setFlags", params: flags }, z.unknown(), flags);
  trackTelemetryEvent(enabled ? "settings_agent_memory_enabled" : "settings_agent_memory_disabled", {});
  return enabled;
}

/** The newest ones. */
export async function listMemories(): Promise<MemoryItem[]> {
  const params = { status: "active", pageSize: MEMORY_PAGE_SIZE } as const;
  // One page is asked for, so `memory_count` below is the length of this list, which can be less
  // than what the agent holds.
  const { items } = await ask({ resource: "memory", action: "list", params }, memory.list.answer);
  trackTelemetryEvent("settings_agent_memory_viewed", { memory_count: items.length });
  return items;
}

export async function deleteMemory(id: string): Promise<void> {
  await ask({ resource: "memory", action: "delete", params: { id } }, z.unknown(), { id });
  trackTelemetryEvent("settings_agent_memory_deleted", { memory_id: id });
}

async function savePersonalization(params: ControlCall<"personalization", "update">["params"]): Promise<void> {
  // Only the field's name goes in as a detail; passing `params` whole would put the user's text in
  // the log.
  await ask({ resource: "personalization", action: "update", params }, z.unknown(), { field: params.field });
}

/** Logs that it was asked and answered, but nothing of what the user wrote: only the given details. */
async function ask<Resource extends keyof typeof LOG_MARKS, Action extends ControlActionOf<Resource>, Data>(
  request: ControlCall<Resource, Action>,
  record: Check<Data>,
  details: object = {},
): Promise<Data> {
  const { resource, action } = request;
  // For memory and "list" this gives "[memory] list →", "[memory] list ←" and "[memory] list ✗";
  // for personalization and "get" the first is plain "[personalization] get".
  const [sent, answered, refused] = LOG_MARKS[resource].map((mark) => `[${resource}] ${action}${mark}`);
  console.info(sent, details);
  try {
    const data = await callAgentControl(request, record, "AgentSettingAnswer");
    console.info(answered, { ...details, ok: true });
    return data;
  } catch (error) {
    console.warn(refused, details, error);
    // Thrown on so that the telemetry after the caller's `await` is skipped and the page learns of
    // the refusal.
    throw error;
  }
}
