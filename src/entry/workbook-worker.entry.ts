import { readFile } from "node:fs/promises";
import { checked, openRecord, z } from "@korvane/protocol";
import { reasonOf } from "#shared/files/unreadable.ts";
import { exactNumber } from "#shared/spreadsheet/numberFormats.ts";
import { readSheets } from "#shared/spreadsheet/readSheets.ts";
import { textOfSheets } from "#shared/spreadsheet/textOfSheets.ts";
import { answerWorkerJob } from "../main/app/workerJobs.ts";

const Job = openRecord({ path: z.string(), offset: z.number(), length: z.number() });

answerWorkerJob(async (job) => {
  const { path, offset, length } = checked(Job, job);
  const bytes = new Uint8Array(await readFile(path));
  const sheets = await readSheets(bytes, exactNumber).catch((error) => {
    throw new Error(`The workbook can't be read: it is ${reasonOf(error, bytes)}.`);
  });
  return textOfSheets(sheets, offset, length);
});
