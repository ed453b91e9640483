/*
 * Describes the events that report on context switches, skill syncs and plugins, and the messages
 * that carry them. The three groups are joined into `SupervisorEvent`, which
 * `SupervisorEventMessage` wraps as its payload. The list of type names is derived from the same
 * schemas, so an event added to a group appears there by itself. Plugin events have a second
 * wrapper that also names the runtime instance they come from.
 */
import { AppContext } from "../appContext.ts";
import { dateTime, nonBlankText, openRecord, strictRecord, taggedBy } from "../checkKit.ts";
import * as z from "../z.ts";
import { ContextPhase, SupervisorError } from "./supervisorResults.ts";

/**
 * Spread into the context and skill events, so that the steps of one operation can be joined by
 * `operationId`.
 */
const operation = { operationId: nonBlankText, timestamp: dateTime };

/**
 * One record serves all these types, so nothing ties the optional fields to a type: a
 * "context.switch.failed" without `error` passes, and a reader must cope with that.
 */
export const ContextLifecycleEvent = strictRecord({
  type: z.enum([
    "context.switch.started",
    "context.switch.preparing_started",
    "context.switch.prepared",
    "context.switch.preparing_failed",
    "context.switch.teardown_started",
    "context.switch.unloaded",
    "context.switch.loading_started",
    "context.switch.ready",
    "context.switch.failed",
    "context.runtime.cleanup_failed",
    "context.unload.started",
    "context.unload.completed",
    "context.unload.failed",
  ]),
  ...operation,
  runtimeInstanceId: nonBlankText.optional(),
  phase: ContextPhase,
  currentContext: AppContext.optional(),
  targetContext: AppContext.optional(),
  reason: nonBlankText.optional(),
  error: SupervisorError.optional(),
});
export type ContextLifecycleEvent = z.infer<typeof ContextLifecycleEvent>;

const texts = z.array(z.string());
const syncedSkill = { appType: z.string(), skillCode: z.string() };
/**
 * `error` isn't tied to `status` either; a failed sync may come without a text.
 */
const syncOutcome = { status: z.enum(["success", "failed"]), error: z.string().optional() };

export const SkillSyncEvent = taggedBy("type", [
  strictRecord({ type: z.literal("skill.sync.started"), ...operation }),
  strictRecord({
    type: z.literal("skill.sync.plan"),
    ...operation,
    entries: z.array(
      strictRecord({ appType: z.string(), toAdd: texts, toUpdate: texts, upToDate: texts, toRemove: texts }),
    ),
  }),
  strictRecord({ type: z.literal("skill.sync.skill.started"), ...operation, ...syncedSkill }),
  strictRecord({ type: z.literal("skill.sync.skill.completed"), ...operation, ...syncedSkill, ...syncOutcome }),
  strictRecord({ type: z.literal("skill.sync.completed"), ...operation, ...syncOutcome }),
]);
export type SkillSyncEvent = z.infer<typeof SkillSyncEvent>;

/**
 * Plugin events have no `operationId`, so `name` is what links the events of one plugin. `state`
 * is free text here, and a reader must expect values it doesn't know.
 */
const plugin = { name: z.string(), timestamp: dateTime, state: z.string() };

export const PluginLifecycleEvent = taggedBy("type", [
  strictRecord({ type: z.literal("plugin.installed"), ...plugin, id: z.string(), skillNames: texts }),
  strictRecord({ type: z.literal("plugin.install_failed"), ...plugin, reason: z.string() }),
  strictRecord({ type: z.literal("plugin.updated"), ...plugin, id: z.string(), skillNames: texts }),
  strictRecord({ type: z.literal("plugin.update_failed"), ...plugin, reason: z.string() }),
  strictRecord({ type: z.literal("plugin.state_changed"), ...plugin }),
]);
export type PluginLifecycleEvent = z.infer<typeof PluginLifecycleEvent>;

/**
 * The members are a record with many types and two unions. A type name may occur in only one of
 * them, or the tag could no longer pick a single record.
 */
export const SupervisorEvent = taggedBy("type", [ContextLifecycleEvent, SkillSyncEvent, PluginLifecycleEvent]);
export type SupervisorEvent = z.infer<typeof SupervisorEvent>;

/**
 * Context types come from the options of an enum, the others from the literal of each union
 * member. A member added to the skill or plugin union must therefore have a single literal as its
 * `type`.
 */
export const SupervisorEventType = z.enum([
  ...ContextLifecycleEvent.shape.type.options,
  ...[...SkillSyncEvent.options, ...PluginLifecycleEvent.options].map((event) => event.shape.type.value),
]);
export type SupervisorEventType = z.infer<typeof SupervisorEventType>;

/**
 * The wrapper is an open record and tolerates extra keys, while the events inside are strict.
 */
export const SupervisorEventMessage = openRecord({ event: z.literal("supervisor.event"), payload: SupervisorEvent });
export type SupervisorEventMessage = z.infer<typeof SupervisorEventMessage>;

/** The only way a plugin event reaches the pages, and only from the runtime instance that serves the ready context. */
export const SupervisorPluginEventMessage = strictRecord({
  event: z.literal("supervisor.plugin-event"),
  payload: strictRecord({ event: PluginLifecycleEvent, runtimeInstanceId: nonBlankText }),
});
export type SupervisorPluginEventMessage = z.infer<typeof SupervisorPluginEventMessage>;
