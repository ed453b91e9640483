/*
 * Builds a small application into a temporary folder and starts it for the checks. The folder
 * holds the bundled main process, helper and bridge, a package.json, the content policy and a few
 * pages; every `launch` from one build runs on that same folder until `remove` deletes it. A
 * started application can be driven from two sides: `page` acts in its window, and `inMain` posts
 * a function's text to a socket in the application's home, where the main process runs it and
 * answers.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { request } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { bundleForNode, bundlePageScript } from "../../../build/pageScripts.mjs";
import { decode, encode } from "../../messaging/codec.ts";
import { type LaunchedApp, type LaunchOptions, launchApp, type TestPage } from "../../testing/index.ts";
import { waitUntil } from "../../testing/real/waitUntil.ts";
import type { Main } from "./main.fixture.ts";

export interface CheckApp extends LaunchedApp {
  page: TestPage;
  /** Runs a function in the main process; it travels as text. */
  inMain<Args extends unknown[], T>(step: (main: Main, ...args: Args) => T, ...args: Args): Promise<Awaited<T>>;
  events(): Promise<string[]>;
}

const POLICY = `default-src 'self' blob: preview:; script-src 'self' 'unsafe-inline'; style-src 'unsafe-inline';
  connect-src preview: http://127.0.0.1:* ws://127.0.0.1:*; frame-src 'self' preview: http://127.0.0.1:*`;

const PAGES = {
  "index.html": `<!doctype html><html><head><title>Shell check</title><script>
    window.atFirst = [api.maths.sum(2, 3), second.answer];
  </script></head><body><h1>Shell check</h1></body></html>`,
  "empty.html": "<!doctype html><title>Empty</title>",
  "painted.html": "<!doctype html><title>Painted</title><h1>Shell check</h1>",
  "assets/greeting-1a2b3c.js": "export const greeting = 'hello'; window.greeting = greeting;",
  "assets/worker-1a2b3c.js": `onmessage = async ({ data }) => {
    let length = 0;
    for await (const chunk of (await fetch(data)).body) length += chunk.length;
    postMessage(length);
  };`,
};

/** Builds the small application of the checks into a folder of its own. */
export async function buildCheckApp() {
  const folder = mkdtempSync(join(tmpdir(), "shell-check-"));
  const source = (name: string) => join(import.meta.dirname, `${name}.fixture.ts`);
  // The main process finds its pages and bridge by going up two levels from its own file, so the
  // bundles have to lie in a subfolder of `folder`.
  await bundleForNode({ input: { main: source("main"), helper: source("helper") }, outDir: join(folder, "main") });
  writeFileSync(join(folder, "bridge.js"), await bundlePageScript(source("bridge")));
  writeFileSync(join(folder, "package.json"), '{ "version": "1.2.3", "type": "module", "main": "main/main.js" }');
  writeFileSync(join(folder, "policy"), POLICY);
  mkdirSync(join(folder, "pages/assets"), { recursive: true });
  for (const [name, content] of Object.entries(PAGES)) writeFileSync(join(folder, "pages", name), content);
  return {
    folder,
    launch: (options?: LaunchOptions) => launchCheckApp(folder, options),
    remove: () => rmSync(folder, { recursive: true }),
  };
}

async function launchCheckApp(folder: string, options?: LaunchOptions): Promise<CheckApp> {
  const app = await launchApp(folder, options);
  // `String(step)` carries no closure: a step can use only `main`, its arguments and globals. The
  // arguments and the result have to survive `encode` and `decode`.
  const inMain: CheckApp["inMain"] = async (step, ...args) => {
    // The socket appears only late in the start of the main process. Until then `post` gives
    // undefined, and the question is asked again.
    const answer = await waitUntil(
      () => `the main process.\n${app.output()}`,
      () => post(join(app.home, "main.socket"), encode([String(step), ...args])),
    );
    const { result, error } = decode(answer) as { result: never; error?: Error };
    // What the step threw in the main process is thrown here, so a test can expect it as if it had
    // run the step itself.
    if (error) throw error;
    return result;
  };
  return { ...app, page: app.test.page(), inMain, events: () => inMain((main) => main.events) };
}

/** Gives nothing while nobody listens. */
function post(socketPath: string, body: string): Promise<string | undefined> {
  return new Promise((resolve) => {
    request({ socketPath, method: "POST", agent: false }, (response) => resolve(text(response)))
      .on("error", () => resolve(undefined))
      .end(body);
  });
}
