/*
 * Starts the health observer with the parent port and this process.
 */
import { parentPort } from "@korvane/shell/helper";
import { runHealthObserver } from "../companion/runHealthObserver.ts";

runHealthObserver(parentPort, process);
