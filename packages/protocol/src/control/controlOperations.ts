import { ToolPresentationControlData } from "../tool-presentation/presentationSnapshots.ts";
import type * as z from "../z.ts";
import { agentOperations } from "./agentOperations.ts";
import {
  boardInstallOperations,
  boardOperations,
  boardTemplateOperations,
  boardTreeOperations,
} from "./boardOperations.ts";
import { channelOperations } from "./channelOperations.ts";
import type { AgentControlError } from "./controlErrors.ts";
import type { ControlAction, ControlResource } from "./controlNames.ts";
import { cronTaskExecutionOperations, cronTaskOperations } from "./cronOperations.ts";
import { inboxOperations, inboxRuntimeOperations } from "./inboxOperations.ts";
import { mcpOperations } from "./mcpOperations.ts";
import { memoryOperations } from "./memoryOperations.ts";
import { type ControlOperation, noParams, operation } from "./operation.ts";
import { pluginOperations } from "./pluginOperations.ts";
import { sessionOperations } from "./sessionOperations.ts";
import { modelOperations, personalizationOperations, preferenceOperations } from "./settingOperations.ts";
import { skillOperations, skillSyncOperations } from "./skillOperations.ts";

/** Every action of every resource, with the record of its params, the record of its answer, and its refusals. */
export const controlOperations = {
  session: sessionOperations,
  cronTask: cronTaskOperations,
  cronTaskExecution: cronTaskExecutionOperations,
  channel: channelOperations,
  mcp: mcpOperations,
  agent: agentOperations,
  memory: memoryOperations,
  skill: skillOperations,
  skillSync: skillSyncOperations,
  personalization: personalizationOperations,
  preference: preferenceOperations,
  board: boardOperations,
  boardTree: boardTreeOperations,
  boardTemplate: boardTemplateOperations,
  boardInstall: boardInstallOperations,
  model: modelOperations,
  toolPresentation: { get: operation(noParams, ToolPresentationControlData) },
  plugin: pluginOperations,
  inbox: inboxOperations,
  inboxRuntime: inboxRuntimeOperations,
} satisfies Record<ControlResource, Partial<Record<ControlAction, ControlOperation>>>;

type Operations = typeof controlOperations;
type RecordOf<
  Resource extends ControlResource,
  Action extends ControlActionOf<Resource>,
  Side extends "params" | "answer",
> = Operations[Resource][Action] extends Record<Side, infer Found> ? Found : never;

export type ControlActionOf<Resource extends ControlResource> = keyof Operations[Resource] & ControlAction;

/** The params as a caller writes them. */
export type ControlParams<Resource extends ControlResource, Action extends ControlActionOf<Resource>> = z.input<
  RecordOf<Resource, Action, "params">
>;

/** The params as the agent gets them: with defaults, trimmed and converted. */
export type CheckedControlParams<Resource extends ControlResource, Action extends ControlActionOf<Resource>> = z.output<
  RecordOf<Resource, Action, "params">
>;

/** The `data` of a successful answer. */
export type ControlAnswer<Resource extends ControlResource, Action extends ControlActionOf<Resource>> = z.output<
  RecordOf<Resource, Action, "answer">
>;

/** What a page hands to the bridge, which adds the request id. */
export interface ControlCall<Resource extends ControlResource, Action extends ControlActionOf<Resource>> {
  resource: Resource;
  action: Action;
  params: ControlParams<Resource, Action>;
}

/** `AgentControlResponse` for a known pair. */
export type ControlResponse<Resource extends ControlResource, Action extends ControlActionOf<Resource>> = {
  requestId: string;
  resource: Resource;
  action: Action;
} & ({ ok: true; data: ControlAnswer<Resource, Action> } | { ok: false; error: AgentControlError });

/** For a pair that is known only at run time. Undefined when the resource has no such action. */
export function findControlOperation(resource: ControlResource, action: ControlAction): ControlOperation | undefined {
  const operations: Partial<Record<ControlAction, ControlOperation>> = controlOperations[resource];
  return operations[action];
}
