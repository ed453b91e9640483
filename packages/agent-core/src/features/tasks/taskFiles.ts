import { existsSync } from "node:fs";
import { isAbsolute } from "node:path";
import type { CronTaskRequestTemplate } from "@korvane/protocol";
import { keepPastedPicture } from "../../conversation/requests/keepPastedPicture.ts";
import type { ToolRun } from "../../conversation/tools/Tool.ts";
import { leaveToRead } from "./leaveInTask.ts";

export function keepPastedPictures(template: CronTaskRequestTemplate, folder: string): CronTaskRequestTemplate {
  const { data } = template;
  if (!data?.context?.files) return template;
  const files = data.context.files.map((file) =>
    file.path ? { ...file, path: keepPastedPicture(file.path, folder) } : file,
  );
  return { ...template, data: { ...data, context: { ...data.context, files } } };
}

/** For those of the chat's files that the instruction names. One that isn't there some day needn't stop the run. */
export const leavesForFilesIn = (input = "", { store, session }: Pick<ToolRun, "store" | "session">) =>
  store.inputFiles
    .ofSession(session.id)
    .flatMap(({ filePath: path }) => (path && input.includes(path) ? leaveToRead(path) : []));

/** The names of the files that a run would have to do without. */
export function missingFilesOf({ data }: CronTaskRequestTemplate): string[] {
  const files = data?.context?.files ?? [];
  return files.filter(({ path }) => path && isAbsolute(path) && !existsSync(path)).map(({ name }) => name);
}
