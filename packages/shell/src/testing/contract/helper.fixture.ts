/*
 * Serves the echo helper if a parent port exists, else logs.
 */
import { parentPort } from "../../helper.ts";
import { runHelper } from "./runHelper.fixture.ts";

if (parentPort) runHelper(parentPort);
else console.log("started by hand");
