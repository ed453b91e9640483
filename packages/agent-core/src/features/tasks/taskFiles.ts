import { copyFileSync, existsSync, mkdirSync } from "node:fs";
import { basename, dirname, isAbsolute, join } from "node:path";
import { PASTED_PICTURES, systemErrorCode } from "@korvane/files";
import type { ChatAttachment, CronTaskRequestTemplate } from "@korvane/protocol";

/** Copies pasted pictures into `folder`: where they lie, the system removes them sooner or later. */
export function keepPastedPictures(template: CronTaskRequestTemplate, folder: string): CronTaskRequestTemplate {
  const { data } = template;
  const files = data?.context?.files ?? [];
  if (!files.some(isPasted)) return template;
  return { ...template, data: { ...data, context: { ...data?.context, files: files.map((it) => keep(it, folder)) } } };
}

/** The names of the files that a run would have to do without. */
export function missingFilesOf({ data }: CronTaskRequestTemplate): string[] {
  const files = data?.context?.files ?? [];
  return files.filter(({ path }) => path && isAbsolute(path) && !existsSync(path)).map(({ name }) => name);
}

const isPasted = ({ path }: ChatAttachment) => path !== undefined && basename(dirname(path)) === PASTED_PICTURES;

function keep(file: ChatAttachment, folder: string): ChatAttachment {
  if (!file.path || !isPasted(file)) return file;
  const path = join(folder, basename(file.path));
  try {
    mkdirSync(folder, { recursive: true });
    copyFileSync(file.path, path);
    return { ...file, path };
  } catch (error) {
    // It is gone already, which the next run tells.
    if (systemErrorCode(error) === "ENOENT") return file;
    throw error;
  }
}
