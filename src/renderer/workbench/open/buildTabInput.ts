import type { PagePayloads, WorkspacePageKind } from "../registry/pagePayloads.ts";
import { type WorkspacePageDefinition, workspacePageRegistry } from "../registry/workspacePageRegistry.ts";
import type { TabInput } from "../tabs/model/WorkspaceTabsState.ts";

/** A kind of page, with the parameters that it needs. */
export type PageRequest = {
  [Kind in WorkspacePageKind]: undefined extends PagePayloads[Kind]
    ? { kind: Kind; params?: PagePayloads[Kind] }
    : { kind: Kind; params: PagePayloads[Kind] };
}[WorkspacePageKind];

/** For the AI group. Whoever wants another replaces the origin. */
export function buildTabInput({ kind, params }: PageRequest): TabInput {
  if (kind === "plugins") return buildTabInput({ kind: "appstore" });
  const { title, titleKey, resourceKey }: WorkspacePageDefinition<unknown> = workspacePageRegistry[kind];
  const origin = { type: "ai", entry: "system" } as const;
  return { kind, origin, title: title(params), titleKey, resourceKey: resourceKey(params), payload: params };
}
