import { workerData } from "node:worker_threads";
import { answerWorkerJob } from "../main/app/workerJobs.ts";
import { estimateExport } from "../main/data-transfer/export/estimateExport.ts";
import type { TransferJob } from "../main/data-transfer/inTransferWorker.ts";

/** Half of what a thread needs to start. An estimate, which somebody waits for at the settings, does without. */
const loadJobs = () => import("../main/data-transfer/transferJobs.ts");
if (workerData?.isSpare) void loadJobs();

answerWorkerJob(async (job) => {
  const { name, order } = job as TransferJob;
  if (name === "estimateExport") return estimateExport(order as Parameters<typeof estimateExport>[0]);
  const { transferJobs } = await loadJobs();
  return (transferJobs[name] as (order: unknown) => Promise<unknown>)(order);
});
