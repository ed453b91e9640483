import { readFile } from "node:fs/promises";
import { checked, openRecord, z } from "@korvane/protocol";
import { readSheets } from "#shared/spreadsheet/readSheets.ts";
import { textOfSheets } from "#shared/spreadsheet/textOfSheets.ts";
import { answerWorkerJob } from "../main/app/workerJobs.ts";

const Job = openRecord({ path: z.string(), offset: z.number(), length: z.number() });

answerWorkerJob(async (job) => {
  const { path, offset, length } = checked(Job, job);
  return textOfSheets(await readSheets(new Uint8Array(await readFile(path))), offset, length);
});
