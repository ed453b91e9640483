// The main process of the small application that the checks run. They send it functions to run.
import { readFileSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import { dirname, join } from "node:path";
import { text } from "node:stream/consumers";
import { fileURLToPath } from "node:url";
import { parseArgs } from "node:util";
import { type AppWindow, createShell, type HelperProcess, type Shell, type WindowOptions } from "../../index.ts";
import { decode, encode } from "../../messaging/codec.ts";

export interface Main {
  shell: Shell;
  /** What the application and its windows have emitted, as "1 show" or "page-gone 1 crashed". */
  events: string[];
  consoleLines: unknown[];
  /** Whether the user's close hides a window instead. */
  hidesOnClose: boolean;
  /**
   * By how much a 20 ms tick has come late at most. A test sets it to 0 to measure from then on.
   */
  longestStallMs: number;
  open(options?: Partial<WindowOptions>): AppWindow;
  window(index?: number): AppWindow;
  /** Starts a helper and gives it and the first page the two ends of a channel. */
  connectHelper(): HelperProcess;
}

const WINDOW_EVENTS = [
  "ready-to-show",
  "close",
  "closed",
  "show",
  "hide",
  "minimize",
  "restore",
  "enter-full-screen",
  "leave-full-screen",
  "finished-loading",
  "failed-loading",
  "unresponsive",
  "responsive",
] as const;

/**
 * The bundle runs as `main/main.js`, so two steps up lead to the application's folder:
 * `/tmp/a/main/main.js` gives `/tmp/a`.
 */
const appPath = dirname(dirname(fileURLToPath(import.meta.url)));
/**
 * The motto in `pageData` holds a closing script tag, which would end a script element early if it
 * were written into one as it is.
 */
const shell = createShell({
  appPath,
  appName: "ShellCheck",
  pagesDir: join(appPath, "pages"),
  contentPolicy: readFileSync(join(appPath, "policy"), "utf8"),
  pageData: { motto: "</script><b>" },
  apiOrigins: process.env.API_ORIGIN ? [process.env.API_ORIGIN] : [],
});

const main: Main = {
  shell,
  events: [],
  consoleLines: [],
  hidesOnClose: false,
  longestStallMs: 0,
  // The options come last and so replace the defaults, even where one is given as undefined.
  open: (options) =>
    shell.windows.create({
      page: "index.html",
      bridge: join(appPath, "bridge.js"),
      width: 900,
      height: 700,
      ...options,
    }),
  window(index = 0) {
    // The index counts the windows that are there now. It isn't the id that the events carry.
    const window = shell.windows.all()[index];
    if (!window) throw new Error(`There is no window ${index}.`);
    return window;
  },
  connectHelper() {
    const helper = shell.processes.fork(join(appPath, "main/helper.js"), {
      serviceName: "echo",
      env: {},
      output: "inherit",
    });
    helper.on("message", (news) => main.events.push(`helper ${news}`));
    // The helper gets one end of the channel and the page the other, so the two talk without this
    // process in between. It needs an open window, else `window` throws.
    const [near, far] = shell.processes.createChannel();
    helper.postMessage("port", near);
    main.window().sendPort("port", null, far);
    return helper;
  },
};

shell.app.on("window-created", (window) => {
  for (const event of WINDOW_EVENTS) window.on(event, () => main.events.push(`${window.id} ${event}`));
  window.on("console", (line) => main.consoleLines.push(line));
  // The close is noted in `events` even if it only hides the window, since the loop above listens
  // to it as well.
  window.on("close", (event) => {
    if (!main.hidesOnClose) return;
    event.preventDefault();
    window.hide();
  });
});
shell.app.on("page-gone", (window, { reason }) => main.events.push(`page-gone ${window.id} ${reason}`));
shell.app.on("child-gone", ({ type, reason }) => main.events.push(`child-gone ${type} ${reason}`));
shell.channels.handle("echo", (_sender, value) => value);
shell.channels.handle("sender", ({ window, url }) => ({ windowId: window?.id, url }));
// The error has a code besides its message, so a check can see whether both reach the page.
shell.channels.handle("fail", () => Promise.reject(Object.assign(new Error("No such store"), { code: "NOT_FOUND" })));
shell.channels.on("note", (_sender, note) => main.events.push(`note ${note}`));
shell.channels.handle("print", (_sender, line) => console.log(line));
shell.previews.handle((request) => {
  const url = new URL(request.url);
  // `searchParams` has decoded its value already, the pathname hasn't: `/a%20b` has to become `/a
  // b` before it names a file.
  return shell.previews.fetchFile(url.searchParams.get("path") ?? decodeURIComponent(url.pathname), request);
});

shell.app.requestSingleInstanceLock();
await shell.app.whenReady();
const { values } = parseArgs({
  options: { page: { type: "string", default: "index.html" }, "no-window": { type: "boolean" } },
});
if (!values["no-window"]) main.open({ page: values.page });

let lastTick = performance.now();
setInterval(() => {
  // A tick that comes 130 ms after the last one counts as a stall of 110 ms, as 20 of them were
  // due.
  main.longestStallMs = Math.max(main.longestStallMs, performance.now() - lastTick - 20);
  lastTick = performance.now();
}, 20);

const socketPath = join(shell.app.path("home"), "main.socket");
// A socket file left by an earlier run in the same home would make `listen` fail, as the address
// would count as in use.
rmSync(socketPath, { force: true });
// Listening starts last, so a step finds the shell ready and, without `--no-window`, the first
// window created.
createServer(async (request, response) => {
  const [source, ...args] = decode(await text(request)) as [string, ...unknown[]];
  try {
    // `new Function` sees only globals, hence `main` is handed over as the first argument.
    // Encoding happens within the `try`, so a result that can't be encoded comes back as an error
    // instead of leaving the step without an answer.
    response.end(encode({ result: await new Function(`return ${source}`)()(main, ...args) }));
  } catch (error) {
    response.end(encode({ error }));
  }
}).listen(socketPath);
