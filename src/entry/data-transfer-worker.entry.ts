import { answerWorkerJob } from "../main/app/workerJobs.ts";
import type { TransferJob } from "../main/data-transfer/inTransferWorker.ts";
import { transferJobs } from "../main/data-transfer/transferJobs.ts";

answerWorkerJob((job) => {
  const { name, order } = job as TransferJob;
  return (transferJobs[name] as (order: unknown) => Promise<unknown>)(order);
});
