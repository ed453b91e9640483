import { existsSync } from "node:fs";
import { isInside } from "@korvane/files";
import type { ToolScope } from "../../conversation/tools/Tool.ts";

/**
 * The user may have renamed the folder that they chose. A command can't run there, and a write would make it anew, beside
 * the real one.
 */
export function requireProject({ run, workspace }: ToolScope, path = workspace): void {
  const { project, projectPath } = run.session;
  if (!project || !projectPath || !isInside(projectPath, path) || existsSync(projectPath)) return;
  throw new Error(run.say("workspace.noProject", { path: projectPath }));
}
