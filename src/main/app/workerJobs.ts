import { Worker } from "node:worker_threads";

type Answer = { status: "done"; result: unknown } | { status: "failed"; error: object };

/** Runs a job in a worker of its own. The script is the one that calls `answerWorkerJob`. */
export function runWorkerJob<Result>(scriptPath: string, job: unknown): Promise<Result> {
  return new Promise((resolve, reject) => {
    const worker = new Worker(scriptPath, { workerData: job });
    worker.on("message", (answer: Answer) => {
      if (answer.status === "done") resolve(answer.result as Result);
      else reject(Object.assign(new Error(), answer.error));
    });
    worker.on("error", reject);
    // Nothing happens here when the answer has come.
    worker.on("exit", (code) => reject(new Error(`A worker ended without an answer (${code})`)));
  });
}

/** What a worker's script sends to `parentPort`. Between threads an error loses all but its words. */
export async function answerWorkerJob(work: () => Promise<unknown>): Promise<Answer> {
  try {
    return { status: "done", result: await work() };
  } catch (error) {
    const { name, message, stack, code, syscall, path, dest } = Object(error);
    return { status: "failed", error: { name, message, stack, code, syscall, path, dest } };
  }
}
