import { mapValues } from "es-toolkit";
import type { WorkspacePageLoaders } from "./registerWorkspacePages.ts";
import { workspacePageRegistry } from "./workspacePageRegistry.ts";

const emptyPage = async () => () => null;

/** Every page, showing nothing. A test replaces those that it looks at. */
export const emptyPages: WorkspacePageLoaders = {
  ...mapValues(workspacePageRegistry, () => emptyPage),
  home: emptyPage,
};
