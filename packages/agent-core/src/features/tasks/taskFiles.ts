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

/** The instruction with those of the chat's files that it names: its runs see nothing else of the chat. */
export function withFilesNamed(
  { input, data }: Pick<StoredCronTaskRequestTemplate, "input" | "data">,
  { store, session }: Pick<ToolRun, "store" | "session">,
) {
  const named = store.inputFiles
    .ofSession(session.id)
    .flatMap(({ fileName: name, filePath: path }) => (path && input?.includes(path) ? { name, path } : []));
  const files = uniqBy([...(data?.context?.files ?? []), ...named], ({ name, path }) => path ?? name);
  return { input, data: files.length > 0 ? { ...data, context: { ...data?.context, files } } : data };
}

/** The names of the files that a run would have to do without. */
export function missingFilesOf({ data }: CronTaskRequestTemplate): string[] {
  const files = data?.context?.files ?? [];
  return files.filter(({ path }) => path && isAbsolute(path) && !existsSync(path)).map(({ name }) => name);
}
