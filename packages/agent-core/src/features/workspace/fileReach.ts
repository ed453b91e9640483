import { homedir } from "node:os";
import { basename, dirname, isAbsolute, join, relative, sep } from "node:path";
import { isInside } from "@korvane/files";
import { hasLeave } from "../../conversation/tools/leave.ts";
import { realPathOf } from "../../conversation/tools/realPathOf.ts";
import type { ToolScope } from "../../conversation/tools/Tool.ts";
import { mainIdOf } from "../../ground/store/Session.ts";

/** The folders of a company that hold work and instructions, as opposed to its store and its plugins' profiles. */
const READABLE_IN_COMPANY = ["sessions", "tasks", "workspace", "skills"];

/** In the user-data folder. */
const DOWNLOADS = ["browser-mode", "downloads"];

/** What a tool may do with a file: at once, only when the user allows it, or never. */
export type FileReach = "free" | "asked" | "barred";

export function reachForWriting(scope: ToolScope, path: string): FileReach {
  if (isPlanToDecide(scope, path)) return "barred";
  const reach = reachAtWork(scope, path);
  return reach === "free" && isGitsOwn(path) ? "asked" : reach;
}

/** The user has asked for it last, and approves what they have read. What a scheduled run changes there would count as theirs. */
function isPlanToDecide({ run: { store, session } }: ToolScope, path: string): boolean {
  const id = mainIdOf(session);
  const isPlan = realPathOf(path) === realPathOf(store.folder.planOf(id));
  return isPlan && store.turns.lastOf(id).findLast(({ taskId }) => taskId === null)?.mode === "plan";
}

function reachAtWork(scope: ToolScope, path: string): FileReach {
  const { run, workspace } = scope;
  const { userDataFolder } = run.services.surroundings.settings;
  // What a browser has downloaded is the user's.
  const isOurs = leadsInto(userDataFolder, path) && !leadsInto(join(userDataFolder, ...DOWNLOADS), path);
  // A project as wide as the user's home folder holds our own files too: the model's key, and every company's store.
  const isGiven = leadsInto(workspace, path) && (!isOurs || leadsInto(run.store.folder.path, workspace));
  if (
    leadsInto(run.store.folder.ofSession(mainIdOf(run.session)), path) ||
    (isGiven && !isHiddenAtHome(workspace, path))
  )
    return "free";
  return isOurs && !readableFolders(scope).some((place) => leadsInto(place, path)) ? "barred" : "asked";
}

/** What is read goes to the model, and from there perhaps into a web address. So it takes something the user gave. */
export function reachForReading(scope: ToolScope, path: string): FileReach {
  const attached = attachedTo(scope);
  const isGiven = attached.some((it) => realPathOf(it) === realPathOf(path));
  const places = [...readableFolders(scope), scope.run.services.surroundings.settings.runtimeRoot];
  if (isGiven || places.some((place) => place && leadsInto(place, path))) return "free";
  const reach = reachAtWork(scope, path);
  // An attached folder gives what lies in it, but not our own files.
  const isAllowed = attached.some((folder) => leadsInto(folder, path)) || mayRead(scope, placesOf(path));
  return reach === "asked" && isAllowed ? "free" : reach;
}

/** Whoever knows a file of another chat may read it. Its name isn't told. */
export const tellsNames = (scope: ToolScope, folder: string) =>
  reachAtWork(scope, folder) === "free" ||
  attachedTo(scope).some((attached) => leadsInto(attached, folder)) ||
  mayRead(scope, placesOf(folder));

const mayRead = ({ run }: ToolScope, places: string[]) =>
  hasLeave("readFile", places, run) || hasLeave("writeFile", places, run);

/**
 * The file and the folders that give it, the nearest first. One gives the folders in it, too, but no hidden ones, and a
 * letter in somebody's home not all that lies there.
 */
export function placesOf(path: string): string[] {
  const places = [realPathOf(path)];
  for (let place = places[0] ?? ""; !basename(place).startsWith(".") && dirname(place) !== place; ) {
    place = dirname(place);
    places.push(place);
  }
  return places.filter((place, steps) => steps < 2 || !isInside(place, homedir()));
}

function attachedTo({ run: { store, session } }: ToolScope): string[] {
  const files = store.inputFiles.ofSession(mainIdOf(session));
  return files.map(({ filePath }) => filePath ?? "").filter(isAbsolute);
}

const readableFolders = ({ run }: ToolScope) => READABLE_IN_COMPANY.map((name) => join(run.store.folder.path, name));

/** There lie keys, and what runs by itself at the next login. */
function isHiddenAtHome(workspace: string, path: string): boolean {
  if (!leadsInto(workspace, homedir())) return false;
  return relative(realPathOf(workspace), realPathOf(path))
    .split(sep)
    .some((name) => name.startsWith(".") && name !== "..");
}

/**
 * Hooks and settings there name commands, which run unseen when the user next works with the project. Scripts that
 * somebody starts by name, as those of a package.json, are a part of the work like any other file.
 */
const GITS_FOLDERS = [".git", ".husky"];
/** Without a file of this name, no other folder is a repository. */
const HEAD = "head";

const isGitsOwn = (path: string) =>
  [path, realPathOf(path)].some((name) => {
    const parts = name.toLowerCase().split(sep);
    return parts.at(-1) === HEAD || parts.some((part) => GITS_FOLDERS.includes(part));
  });

/** What a chat has made lies under a hidden folder, too, but nothing there runs by itself. */
export const mayRunByItself = ({ run: { store } }: ToolScope, path: string) =>
  isGitsOwn(path) || (isHiddenAtHome(homedir(), path) && !leadsInto(join(store.folder.path, "sessions"), path));

const leadsInto = (place: string, path: string) => isInside(realPathOf(place), realPathOf(path));
