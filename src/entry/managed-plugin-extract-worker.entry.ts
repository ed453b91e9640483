/*
 * Runs one extraction job from workerData and posts its result back.
 */
import { parentPort, workerData } from "node:worker_threads";
import { runExtractionJob } from "../main/browser-mode/network/plugins/package/runExtractionJob.ts";

parentPort?.postMessage(await runExtractionJob(workerData));
