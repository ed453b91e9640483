import { parentPort, workerData } from "node:worker_threads";
import { answerWorkerJob } from "../main/app/workerJobs.ts";
import type { TransferJob } from "../main/data-transfer/inTransferWorker.ts";
import { transferJobs } from "../main/data-transfer/transferJobs.ts";

const { name, order }: TransferJob = workerData;
const job = transferJobs[name] as (order: unknown) => Promise<unknown>;
parentPort?.postMessage(await answerWorkerJob(() => job(order)));
