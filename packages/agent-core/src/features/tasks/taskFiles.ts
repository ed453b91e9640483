import { existsSync } from "node:fs";
import { isAbsolute } from "node:path";
import type { CronTaskRequestTemplate, StoredCronTaskRequestTemplate } from "@korvane/protocol";
import { uniqBy } from "es-toolkit";
import { keepPastedPicture } from "../../conversation/requests/keepPastedPicture.ts";
import type { ToolRun } from "../../conversation/tools/Tool.ts";

export function keepPastedPictures(template: CronTaskRequestTemplate, folder: string): CronTaskRequestTemplate {
  const { data } = template;
  if (!data?.context?.files) return template;
  const files = data.context.files.map((file) =>
    file.path ? { ...file, path: keepPastedPicture(file.path, folder) } : file,
  );
  return { ...template, data: { ...data, context: { ...data.context, files } } };
}

/**
 * The instruction with those of the chat's files that it names: its runs see nothing else of the chat. Those that only the
 * one before it named, go.
 */
export function withFilesNamed(
  { input, data }: Pick<StoredCronTaskRequestTemplate, "input" | "data">,
  { store, session }: Pick<ToolRun, "store" | "session">,
  before = "",
) {
  const named = store.inputFiles
    .ofSession(session.id)
    .flatMap(({ fileName: name, filePath: path }) => (path && input?.includes(path) ? { name, path } : []));
  const kept = data?.context?.files?.filter(({ path }) => !path || !before.includes(path) || input?.includes(path));
  const files = uniqBy([...(kept ?? []), ...named], ({ name, path }) => path ?? name);
  return { input, data: kept || files.length > 0 ? { ...data, context: { ...data?.context, files } } : data };
}

/** The names of the files that a run would have to do without. Those that the instruction names, it looks for itself. */
export function missingFilesOf({ input, data }: CronTaskRequestTemplate): string[] {
  const files = data?.context?.files ?? [];
  const isMissed = (path = "") => isAbsolute(path) && !existsSync(path) && !input.includes(path);
  return files.filter(({ path }) => isMissed(path)).map(({ name }) => name);
}
