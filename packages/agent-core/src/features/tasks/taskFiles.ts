import { existsSync } from "node:fs";
import { isAbsolute } from "node:path";
import type { CronTaskRequestTemplate } from "@korvane/protocol";
import { keepPastedPicture } from "../../conversation/requests/keepPastedPicture.ts";

export function keepPastedPictures(template: CronTaskRequestTemplate, folder: string): CronTaskRequestTemplate {
  const { data } = template;
  if (!data?.context?.files) return template;
  const files = data.context.files.map((file) =>
    file.path ? { ...file, path: keepPastedPicture(file.path, folder) } : file,
  );
  return { ...template, data: { ...data, context: { ...data.context, files } } };
}

/** The names of the files that a run would have to do without. */
export function missingFilesOf({ data }: CronTaskRequestTemplate): string[] {
  const files = data?.context?.files ?? [];
  return files.filter(({ path }) => path && isAbsolute(path) && !existsSync(path)).map(({ name }) => name);
}
