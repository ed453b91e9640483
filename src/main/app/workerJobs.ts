import { parentPort, Worker } from "node:worker_threads";

type Answer = { status: "done"; result: unknown } | { status: "failed"; error: object };

/** A thread for one job. It loads its script, one that calls `answerWorkerJob`, before the job is there. */
export class JobWorker {
  private readonly worker: Worker;
  private readonly ended: Promise<never>;
  hasEnded = false;

  /** The script finds the data in `workerData`. */
  constructor(scriptPath: string, workerData?: object) {
    // The script is built, and needs none of the process's own preparations.
    const worker = new Worker(scriptPath, { execArgv: [], workerData });
    this.worker = worker;
    this.ended = new Promise((_resolve, reject) => {
      worker.on("error", reject);
      worker.on("exit", (code) => {
        this.hasEnded = true;
        reject(new Error(`A worker ended without an answer (${code})`));
      });
    });
    // Told to whoever gives it a job. Until then it keeps no process alive.
    this.ended.catch(() => {});
    worker.unref();
  }

  run<Result>(job: unknown): Promise<Result> {
    const answered = new Promise<Result>((resolve, reject) => {
      this.worker.once("message", (answer: Answer) => {
        if (answer.status === "done") resolve(answer.result as Result);
        else reject(Object.assign(new Error(), answer.error));
      });
    });
    this.worker.ref();
    this.worker.postMessage(job);
    return Promise.race([answered, this.ended]);
  }

  /** Also in the middle of its job, which then fails. */
  async stop(): Promise<void> {
    await this.worker.terminate();
  }
}

/** In the worker's script. */
export function answerWorkerJob(work: (job: unknown) => Promise<unknown>): void {
  parentPort?.once("message", async (job) => parentPort?.postMessage(await answerTo(() => work(job))));
}

async function answerTo(work: () => Promise<unknown>): Promise<Answer> {
  try {
    return { status: "done", result: await work() };
  } catch (error) {
    // Between threads an error loses all but its words.
    const { name, message, stack, code, syscall, path, dest } = Object(error);
    return { status: "failed", error: { name, message, stack, code, syscall, path, dest } };
  }
}
