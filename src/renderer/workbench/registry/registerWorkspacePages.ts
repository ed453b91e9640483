import type { ComponentType } from "react";
import type { WorkspacePageKind } from "./pagePayloads.ts";
import type { WorkspacePageProps } from "./workspacePageProps.ts";

/** For each kind of tab, and for the home page, the function that fetches its component when it is first shown. */
export type WorkspacePageLoaders = {
  [Kind in WorkspacePageKind]: () => Promise<ComponentType<WorkspacePageProps<Kind>>>;
} & { home: () => Promise<ComponentType> };

export const workspacePageLoaders = {} as WorkspacePageLoaders;

/** For the page's entry: the workbench itself knows no page. */
export function registerWorkspacePages(loaders: WorkspacePageLoaders): void {
  Object.assign(workspacePageLoaders, loaders);
}
