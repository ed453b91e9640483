// npm run services -- [--dir FOLDER] [--port N] [--seed empty] [--allow-origin ORIGIN]… [--until-unused]
import { join, resolve } from "node:path";
import { setTimeout as delay } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { parseArgs } from "node:util";
import { LOCAL_SERVICES_PORT } from "@korvane/settings";
import { KEPT_SOCKET } from "../src/keepPort.ts";
import { systemLanguage } from "../src/reader.ts";
import { type LocalServices, startLocalServices } from "../src/startLocalServices.ts";
import { readStoredState } from "../src/World.ts";
import { whenUnused } from "../src/whenUnused.ts";

const CERTIFICATES_AFTER_MS = 3_000;
/** Longer than a server whose folder was deleted takes to notice it and end. */
const PREDECESSOR_WAIT_MS = 3_000;
const PORT_STEP = 100;

// This file runs as dist/local-services/start.js.
const workspace = fileURLToPath(new URL("../..", import.meta.url));

const { values } = parseArgs({
  options: {
    dir: { type: "string", default: join(workspace, ".local-services") },
    port: { type: "string" },
    seed: { type: "string" },
    "allow-origin": { type: "string", multiple: true },
    "until-unused": { type: "boolean" },
    // Ours alone: takes over from a server that has died.
    "on-kept-socket": { type: "boolean" },
  },
});

const dir = resolve(values.dir);
const options = {
  dir,
  seed: values.seed === "empty" ? ("empty" as const) : ("default" as const),
  language: systemLanguage(),
  allowedOrigins: values["allow-origin"],
  boardTemplatesDir: join(workspace, "packages/agent-core/catalog/board-templates"),
  fontFile: join(workspace, "src/renderer/ui-kit/styles/fonts/hanken-grotesk-latin-wght-normal.woff2"),
};
const starting = values["on-kept-socket"]
  ? startLocalServices({ ...options, socket: KEPT_SOCKET })
  : startWhenPortIsFree();
const services = await starting.catch(async (error: NodeJS.ErrnoException & { port?: number }) => {
  const isTaken = error.code === "EADDRINUSE";
  // Those that Korvane has started end ten seconds after it.
  const advice = "If Korvane runs, they run already. If it has just ended, try again in ten seconds.";
  console.error(isTaken ? `Port ${error.port} is taken. ${advice}` : error.message);
  // Until then, nobody else is to get what is sent to the port.
  if (values["on-kept-socket"]) await whenUnused(dir);
  process.exit(1);
});

console.log(`Local services: ${services.url}, state in ${services.dir}`);
console.log(`Links into the application: ${services.consoleUrl}/links`);

// Not at once: the application that has started us is waiting for its first answers.
setTimeout(() => services.rootCertificatePath().catch(console.error), CERTIFICATES_AFTER_MS).unref();

const end = () => services.close().then(() => process.exit(0));
for (const signal of ["SIGINT", "SIGTERM"]) process.on(signal, end);
if (values["until-unused"]) {
  services.keepPortFor([process.execPath, ...process.argv.slice(1), "--on-kept-socket"]);
  await whenUnused(services.dir).then(end);
}

async function startWhenPortIsFree(): Promise<LocalServices> {
  let port = Number(values.port ?? readStoredState(dir).port ?? LOCAL_SERVICES_PORT);
  let deadline = performance.now() + PREDECESSOR_WAIT_MS;
  for (;;) {
    try {
      return await startLocalServices({ ...options, port });
    } catch (error) {
      if (Object(error).code !== "EADDRINUSE" || !values["until-unused"]) throw error;
      await delay(100);
      if (performance.now() < deadline) continue;
      // Somebody else's. All who start in this folder try the same ports in turn, so that only one of them succeeds.
      port += PORT_STEP;
      deadline = performance.now() + PREDECESSOR_WAIT_MS;
    }
  }
}
