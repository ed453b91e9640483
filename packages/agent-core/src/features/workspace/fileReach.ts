import { existsSync, realpathSync } from "node:fs";
import { basename, dirname, join } from "node:path";
import { isInside } from "@korvane/files";
import type { ToolScope } from "../../conversation/tools/Tool.ts";

/** The folders of a company that hold work and instructions, as opposed to its store and its plugins' profiles. */
const READABLE_IN_COMPANY = ["sessions", "workspace", "skills"];

export function mayWriteUnasked({ run, workspace, outputFolder }: ToolScope, path: string): boolean {
  const { home } = run.services.surroundings.settings;
  // A project as wide as the user's home folder holds the agent's own files too: its key, and every company's store.
  const isAgentsOwn = leadsInto(home, path) && !leadsInto(run.store.folder.path, workspace);
  return leadsInto(outputFolder, path) || (leadsInto(workspace, path) && !isAgentsOwn);
}

/** What is read goes to the model, and from there perhaps into a web address. So it takes something the user gave. */
export function mayReadUnasked(scope: ToolScope, path: string): boolean {
  const { store, session, services } = scope.run;
  const attached = store.inputFiles.ofSession(session.parent?.sessionId ?? session.id);
  const given = [
    ...READABLE_IN_COMPANY.map((name) => join(store.folder.path, name)),
    ...attached.map(({ filePath }) => filePath),
    services.surroundings.settings.runtimeRoot,
  ];
  return mayWriteUnasked(scope, path) || given.some((place) => place && leadsInto(place, path));
}

/** Where a path really leads, also when its end doesn't exist yet: a link in the workspace may point out of it. */
export function realPathOf(path: string): string {
  if (existsSync(path)) return realpathSync.native(path);
  return dirname(path) === path ? path : join(realPathOf(dirname(path)), basename(path));
}

const leadsInto = (place: string, path: string) => isInside(realPathOf(place), realPathOf(path));
