/*
 * Starts the probe program on a shell that serves the bundle's own folder. Two flags divert it:
 * one asks a question and exits with the answer, the other prints the results of `tryDesktop` as
 * JSON.
 */
import { dirname } from "node:path";
import { fileURLToPath } from "node:url";
import { createShell } from "../../index.ts";
import { runProgram } from "./runProgram.fixture.ts";
import { tryDesktop } from "./tryDesktop.fixture.ts";

const folder = dirname(fileURLToPath(import.meta.url));
const shell = createShell({
  appPath: folder,
  appName: "Probe",
  pagesDir: folder,
  contentPolicy: "default-src 'self'",
  pageData: {},
  apiOrigins: [],
});

if (process.argv.includes("--watchdog")) {
  await shell.app.whenReady();
  const box = { title: "Not responding", message: "Restart?", buttons: ["Wait", "Restart"] };
  // The exit code tells the button: Restart, index 1, gives 11.
  shell.app.exit(10 + (await shell.dialogs.message({ type: "warning", ...box })).button);
}
if (process.argv.includes("--try-desktop")) {
  console.log(JSON.stringify(await tryDesktop(shell)));
  shell.app.exit();
}
await runProgram(shell, folder);
