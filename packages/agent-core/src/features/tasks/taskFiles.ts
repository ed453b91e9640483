import { existsSync } from "node:fs";
import { isAbsolute } from "node:path";
import type { ChatAttachment, CronTaskRequestTemplate, StoredCronTaskRequestTemplate } from "@korvane/protocol";
import { differenceBy, uniqBy } from "es-toolkit";
import { keepPastedPicture } from "../../conversation/requests/keepPastedPicture.ts";
import type { ToolRun } from "../../conversation/tools/Tool.ts";

const pathOf = ({ path }: ChatAttachment) => path;

/** The instruction names the copies, too: the chat with the others may be deleted, and by its name a picture is replaced. */
export function keepPastedPictures(template: CronTaskRequestTemplate, folder: string): CronTaskRequestTemplate {
  let { input, data } = template;
  if (!data?.context?.files) return template;
  const files = data.context.files.map((file) => {
    if (!file.path) return file;
    const path = keepPastedPicture(file.path, folder);
    input = input.replaceAll(file.path, () => path);
    return { ...file, path };
  });
  return { ...template, input, data: { ...data, context: { ...data.context, files } } };
}

/**
 * The instruction with those of the chat's files that it names: its runs see nothing else of the chat. The task's own files
 * stay, but for those that only the instruction before it named when a new one comes: "the attached list" may mean them.
 */
export function withFilesNamed(
  { input, data }: Pick<StoredCronTaskRequestTemplate, "input" | "data">,
  { store, session }: Pick<ToolRun, "store" | "session">,
  before = "",
) {
  const own = data?.context?.files ?? [];
  const named = store.inputFiles
    .ofSession(session.id)
    .flatMap(({ fileName: name, filePath: path }) => (path && input?.includes(path) ? { name, path } : []));
  const added = differenceBy(uniqBy(named, pathOf), own, pathOf);
  if (added.length === 0) return { input, data };
  const kept = own.filter(({ path }) => !path || !before.includes(path) || input?.includes(path));
  return { input, data: { ...data, context: { ...data?.context, files: [...kept, ...added] } } };
}

/** The names of the files that a run would have to do without. Those that the instruction names, it looks for itself. */
export function missingFilesOf({ input, data }: CronTaskRequestTemplate): string[] {
  const files = data?.context?.files ?? [];
  const isMissed = (path = "") => isAbsolute(path) && !existsSync(path) && !input.includes(path);
  return files.filter(({ path }) => isMissed(path)).map(({ name }) => name);
}
