/*
 * Derives two lookups by resource from the operation table, the action names and the params
 * checks, so neither has to be kept in step by hand.
 */
import type { Check } from "../checkKit.ts";
import { ControlAction, ControlResource } from "./controlNames.ts";
import { controlOperations } from "./controlOperations.ts";
import type { ControlOperation } from "./operation.ts";

/**
 * `parse` throws while the module loads if the table has a key that isn't a declared action.
 */
export const controlActionsByResource = byResource((operations) =>
  Object.keys(operations).map((action) => ControlAction.parse(action)),
);

export const controlParamsSchemas = byResource(
  (operations): Partial<Record<ControlAction, Check>> =>
    Object.fromEntries(Object.entries(operations).map(([action, { params }]) => [action, params])),
);

/**
 * Must stay a function declaration: the constants above call it during loading, before a `const`
 * in this place would be set.
 */
function byResource<View>(view: (operations: Record<string, ControlOperation>) => View): Record<ControlResource, View> {
  const entries = ControlResource.options.map((resource) => [resource, view(controlOperations[resource])]);
  return Object.fromEntries(entries);
}
