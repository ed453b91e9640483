/*
 * Checks what the application's local servers let strangers do: web pages in a tab that showed the
 * security check, and the worker of a foreign extension. Two browsers take part, that of a store
 * and a standard one that the launcher starts. The functions that play the strangers run in the
 * page or the worker, so they depend on their arguments and on what exists there. Refusals show in
 * the statuses where the caller can read them, and otherwise in what the servers were asked to do.
 */
import { execFileSync } from "node:child_process";
import { readdirSync, readFileSync, readlinkSync } from "node:fs";
import { KORVANE_BROWSER_EXTENSION_ORIGIN } from "@korvane/protocol";
import { processFamily } from "@korvane/shell/testing";
import { expect, test } from "vitest";
import { evaluateInSession } from "../src/main/browser-mode/runtime/devtools/connection/evaluateInSession.ts";
import type { NativeCdpBrowser } from "../src/main/browser-mode/runtime/devtools/NativeCdpBrowser.ts";
import { withWorkerSession } from "../src/main/browser-mode/runtime/devtools/targets/sessions.ts";
import { CdpTargetInfo, listTargets } from "../src/main/browser-mode/runtime/devtools/targets/targetInfo.ts";
import { findPage, findSidePanel, pageOf, untilAnswered } from "./extensionInBrowser.ts";
import { openStoreOnServer } from "./storeOnServer.ts";

/**
 * The access to all hosts and declarativeNetRequestWithHostAccess let its worker change request
 * headers. Without them askAsOurExtension couldn't make its second round.
 */
const FOREIGN_EXTENSION = {
  manifest_version: 3,
  name: "Foreign",
  version: "1",
  permissions: ["tabs", "scripting", "webRequest", "declarativeNetRequestWithHostAccess", "debugger", "management"],
  host_permissions: ["<all_urls>"],
  background: { service_worker: "worker.js" },
};
const MARKETPLACE = "https://sellercentral.amazon.com/orders";

test("hostile pages and another maker's extension get nothing of the application, and close no browser", async () => {
  const opened = await openStoreOnServer("en", FOREIGN_EXTENSION);
  const { server, services, shellWeb, port, launcher, home, browser, page, panel, heard } = opened;
  // A second store, s2, so that the requests below can name one other than s1.
  const other = { env: { id: "e2", name: "Acme DE", maskedAccount: "be***" }, openAccount: { hasCredential: true } };
  server.registerRuntimePageContext("s2", other);
  // Counts the starts of the check that came with an account. The store's own check makes it 1,
  // and it has to be 1 still after the foreign pages have tried to start more.
  const checksAsMember = () => services.calls({ path: "*/self-check/start" }).filter(({ account }) => account).length;
  await expect.poll(page.text).toContain("has passed");
  expect(checksAsMember()).toBe(1);

  await page.evaluate((url) => location.assign(url), MARKETPLACE);
  await expect.poll(page.text).toContain("Sign in");
  await page.evaluate(callShellHost, shellWeb.url);

  const address = `http://127.0.0.1:${port}`;
  const answers = await inForeignWorker(browser, askAsOurExtension, address, KORVANE_BROWSER_EXTENSION_ORIGIN);
  // Two rounds of six requests: the chat's configuration, three paths for s2, the pages of s1, and
  // the closing of s2.
  expect(answers).toEqual(Array(12).fill(403));

  await launcher.launchDirect({ lifecycleId: "direct" }, () => {});
  const plain = await untilAnswered(() => launcher.getCdpBrowser({ kind: "direct" }));
  await expect.poll((await findSidePanel(plain)).text).toContain("Standard browser");
  // It could try every port. The test spares those of other programs.
  const ports = [port, ...listeningPortsOf(processFamily(home))];
  // One status means that the list had one entry, the server's own port. A listening port of the
  // application's processes would have added a second.
  expect(await inForeignWorker(browser, askForDevTools, ports)).toEqual([403]);
  const led = pageOf(plain, await plain.createPage(`${shellWeb.url}/security-check?storeId=s1`));
  await expect.poll(led.text).toContain("The check couldn't");
  await led.evaluate((url) => location.assign(url), `${services.url}/hostile`);
  // The assignment only begins the navigation. Run too early, the function would still speak from
  // the shell's own page, and its requests wouldn't be those of a stranger.
  await expect.poll(() => led.evaluate(() => location.pathname)).toBe("/hostile");
  await led.evaluate(callShellHost, shellWeb.url);
  await plain.createPage(`http://127.0.0.1:${port}/pick-file`);
  await expect.poll((await findPage(plain, "/pick-file")).text).toContain("extension origin required");

  // The foreign pages can't read the answers to their requests, so this is where their effect
  // would show: no call to close a browser, and no further check.
  expect([heard.close.mock.calls, checksAsMember()]).toEqual([[], 1]);
  // Ours is served, and leaves the agent's token on no disk.
  await expect.poll(panel.text).toContain("sellercentral.amazon.com");
  await launcher.closeDirect();
  expect(filesWith("secret-chat-token", home)).toEqual([]);
  // The press closes the browser that it goes through, so its own answer may be lost. The next
  // line decides whether it worked.
  await panel.press("Close browser").catch(() => {});
  await expect.poll(() => browser.isDisconnected()).toBe(true);
});

/** Runs in a web page whose tab has shown the security check before. */
async function callShellHost(shellHost: string) {
  // Twelve requests in all: three ids, two paths, and two referrer policies for each.
  for (const storeId of ["__direct__", "s1", "s2"]) {
    for (const [path, fields] of Object.entries({
      "/api/close-store": { storeId },
      [`/v1/browser-envs/${storeId}/self-check/start`]: {},
    })) {
      // With no-cors the browser sends the request without asking the server first, and hides the
      // answer from the page. The JSON goes out as plain text.
      const post = { method: "POST", mode: "no-cors", body: JSON.stringify(fields) } as const;
      // By the first policy the request has no referrer and the origin null; by the second it
      // carries the page's origin and full address. The server meets both forms.
      for (const referrerPolicy of ["no-referrer", "unsafe-url"] as const) {
        await fetch(shellHost + path, { ...post, referrerPolicy }).catch(() => {});
      }
    }
  }
}

/** Runs in the worker of another maker's extension. Gives the statuses, first under its own name, then under ours. */
async function askAsOurExtension(server: string, ourOrigin: string): Promise<number[]> {
  const statuses: number[] = [];
  const ask = async (path: string, body?: object) =>
    statuses.push((await fetch(server + path, body && { method: "POST", body: JSON.stringify(body) })).status);
  const askAll = async () => {
    await ask("/chat-config");
    for (const path of ["/pages", "/state", "/api/browser-runtime/context"]) await ask(`${path}?storeId=s2`);
    await ask("/pages?storeId=s1");
    await ask("/close-store", { storeId: "s2" });
  };
  await askAll();
  // Scripts can't set these two headers in fetch, but a rule of an extension can change them on
  // the way out. It applies to addresses that contain the server's, so the second round repeats
  // the same six requests under our origin.
  const requestHeaders = [
    { header: "origin", operation: "set", value: ourOrigin },
    { header: "sec-fetch-site", operation: "remove" },
  ];
  const rule = { id: 1, condition: { urlFilter: server }, action: { type: "modifyHeaders", requestHeaders } };
  await Reflect.get(globalThis, "chrome").declarativeNetRequest.updateSessionRules({ addRules: [rule] });
  await askAll();
  return statuses;
}

/** A browser's DevTools port would list the tabs of all its sites, and close them. */
function askForDevTools(ports: number[]): Promise<number[]> {
  return Promise.all(ports.map(async (port) => (await fetch(`http://127.0.0.1:${port}/json/list`)).status));
}

async function inForeignWorker<Args extends unknown[]>(
  browser: NativeCdpBrowser,
  step: (...args: Args) => Promise<number[]>,
  ...args: Args
) {
  const worker = await untilAnswered(async () => {
    // Our extension has a worker too, and is left out by its origin. While no other is listed, the
    // step gives undefined.
    const targets = CdpTargetInfo.array().parse(await listTargets(browser.connection));
    return targets.find(
      ({ type, url }) => type === "service_worker" && !url.startsWith(KORVANE_BROWSER_EXTENSION_ORIGIN),
    );
  });
  // The function travels as its source text, followed by its arguments as JSON. It can't use
  // variables from around it, and its arguments have to survive JSON.
  const expression = `(${step})(...${JSON.stringify(args)})`;
  return withWorkerSession(browser.connection, worker.targetId, (sessionId) =>
    evaluateInSession(browser.connection, sessionId, { expression }),
  );
}

function listeningPortsOf(pids: number[]): number[] {
  const openFilesOf = (pid: number) =>
    readdirSync(`/proc/${pid}/fd`).map((file) => {
      try {
        return readlinkSync(`/proc/${pid}/fd/${file}`);
      } catch {
        // It has been closed meanwhile.
        return "";
      }
    });
  // Link targets such as "socket:[4711]". The number is the inode by which the table of
  // connections names the same socket.
  const theirs = new Set(pids.flatMap(openFilesOf));
  const sockets = readFileSync("/proc/net/tcp", "utf8").trim().split("\n").slice(1);
  return sockets.flatMap((socket) => {
    // The line is split at blanks: the second field is the local address, the fourth the state,
    // and the tenth the inode. An address such as 0100007F:1F90 has its port in hexadecimal after
    // the colon, here 8080.
    const [, local = "", , state, , , , , , id] = socket.trim().split(/\s+/);
    const isListening = state === "0A" && theirs.has(`socket:[${id}]`);
    return isListening ? Number.parseInt(local.split(":")[1] ?? "", 16) : [];
  });
}

function filesWith(text: string, folder: string): string[] {
  try {
    return execFileSync("grep", ["-rlF", text, folder], { encoding: "utf8" }).trim().split("\n");
  } catch {
    // It ends with 1 when there are none.
    return [];
  }
}
