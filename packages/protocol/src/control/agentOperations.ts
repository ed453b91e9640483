/*
 * Declares the parameters, answer and error codes for creating, reading, changing, deleting and
 * listing agents. Create and update share the same profile fields and differ in how they treat the
 * lists of tools and servers.
 */
import { maybeText, needsOneField, nonBlankText, openRecord, strictRecord, withRules } from "../checkKit.ts";
import * as z from "../z.ts";
import { ControlPaging, pageOf } from "./listParams.ts";
import { idAnswer, idParams, operation } from "./operation.ts";

/**
 * Partial lets a field be absent, but a given one can't be null or blank.
 */
const profile = strictRecord({
  name: nonBlankText,
  description: nonBlankText,
  avatar: nonBlankText,
  workspace: nonBlankText,
  model: nonBlankText,
}).partial();
const names = z.array(nonBlankText);

/** A named agent that sessions and scheduled tasks refer to by `agentId`. */
export const AgentDefinition = openRecord({
  id: z.string(),
  isDefault: z.boolean(),
  name: maybeText,
  description: maybeText,
  avatar: maybeText,
  workspace: maybeText,
  model: maybeText,
  tools: names,
  mcp: names,
});
export type AgentDefinition = z.infer<typeof AgentDefinition>;

/**
 * Create fills missing lists with []. Update leaves them absent, since a default would empty the
 * lists on a mere rename and let a patch with nothing but `id` pass needsOneField.
 */
export const agentOperations = {
  create: operation(profile.extend({ tools: names.default([]), mcp: names.default([]) }), AgentDefinition),
  get: operation(idParams, AgentDefinition, "NOT_FOUND"),
  update: operation(
    withRules(
      profile.extend({ id: nonBlankText, tools: names.optional(), mcp: names.optional() }),
      needsOneField("agent.update requires at least one patch field"),
    ),
    AgentDefinition,
    "NOT_FOUND",
  ),
  delete: operation(idParams, idAnswer, "NOT_FOUND", "INVALID_STATE"),
  list: operation(
    ControlPaging.extend({ keyword: nonBlankText.optional(), isDefault: z.boolean().optional() }),
    pageOf(AgentDefinition),
  ),
};
