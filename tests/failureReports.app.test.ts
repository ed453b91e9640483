/*
 * Checks what the application tells the outside about its failures and its use: error reports, log
 * lines and analytics events, sent to local services that record the requests and can be told to
 * drop some. Several tests provoke a failure, wait for its trace in a log or file, end the
 * application, start it again and see what arrives. The waits before an end matter, because the
 * next start can only tell what has been written down.
 */
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createRecordingLogger } from "#shared/logging/recordingLogger.fixture.ts";
import { version } from "../package.json";
import { createDevice } from "../src/main/telemetry/createDevice.ts";
import type { LogLine } from "../src/main/telemetry/log/MainLog.ts";
import { HOME_FIELD } from "./homeInWindow.ts";
import { type Korvane, launchKorvane, MAIN_SCRIPT } from "./launchKorvane.ts";
import { reportedCodes, untilReady } from "./processWatching.ts";
import { shareKorvane } from "./shareKorvane.ts";

const launch = shareKorvane();

const LOG_UPLOAD = "/business/api/v1/client-error-logs";

const hasJournal = ({ home }: Korvane, name: string) =>
  existsSync(join(home, ".config/Korvane-diagnostics/prod", name));

/**
 * The record of calls includes dropped requests, so only those answered with 204 count as arrived.
 * Object() lets a missing body be read without throwing.
 */
function shippedLines({ services }: Korvane): LogLine[] {
  const taken = services.calls({ path: LOG_UPLOAD }).filter(({ status }) => status === 204);
  return taken.flatMap(({ body }) => Object(body).entries);
}

async function warnInPage(app: Korvane, text: string): Promise<void> {
  await app.page.evaluate((line) => console.warn(line), text);
  // Once the line is in the application's log, a quit or kill right afterwards comes too late to
  // prevent it.
  await expect.poll(() => app.log().some(({ message }) => message === text)).toBe(true);
}

test("an exception before the reporter has started is told by the next start", async () => {
  // Reading the settings is the last thing before the reporter's start, and checks every address.
  const breakSettings = `URL.canParse = () => { throw new RangeError("too early") }`;
  // The module given to --import runs before the main script and makes URL.canParse throw.
  // Encoding it also keeps its spaces from splitting NODE_OPTIONS into several options.
  const failed = await launchKorvane({
    env: { NODE_OPTIONS: `--import=data:text/javascript,${encodeURIComponent(breakSettings)}` },
  });
  expect(await failed.exited).toBe(1);
  await failed.stop();
  expect(reportedCodes(failed)).toEqual([]);

  const next = await failed.launchAgain({ env: {} });
  // The journal goes once its failure has been reported, so after this wait the reports can be
  // read without polling.
  await expect.poll(() => hasJournal(next, "early-startup.json")).toBe(false);
  expect(next.services.errorReports()).toMatchObject([
    {
      release: expect.stringContaining("korvane-desktop@"),
      tags: { error_code: "EARLY_STARTUP_FAILED", stage: "before_sdk" },
      exception: { values: [{ type: "RangeError", value: "too early" }] },
    },
  ]);
});

test("warnings arrive masked and once, though the service was away and the application quit meanwhile", async () => {
  const first = await launch();
  first.services.addFault({ path: LOG_UPLOAD, drop: "before" });
  await expect.poll(() => existsSync(first.paths.logShipperCursorPath)).toBe(true);
  // The eleven digits come out as eleven asterisks and the home folder as ~ in the message
  // expected below.
  await warnInPage(first, `[page] 13812345678 can't open ${first.home}/a.csv`);
  await first.quit();
  expect(readdirSync(first.paths.pendingLogsDir)).toHaveLength(1);

  first.services.clearFaults();
  const next = await first.launchAgain();
  await expect.poll(() => readdirSync(next.paths.pendingLogsDir)).toEqual([]);
  // A page that is still starting when the quit comes may have warnings of its own.
  expect(shippedLines(next).filter(({ message }) => message.startsWith("[page]"))).toMatchObject([
    { level: "warn", source: "renderer", message: "[page] *********** can't open ~/a.csv" },
  ]);
});

test("an uncaught error of the page names its script by the debug id that the source map carries", async () => {
  const app = await launch();
  await app.page.waitFor("#app > *");
  const script = await app.page.evaluate(() => {
    const { src } = Object(document.querySelector("script[type=module]"));
    reportError(Object.assign(new Error("bug"), { stack: `Error: bug\n    at ${src}:1:2` }));
    return src;
  });

  // Joined to a path like dist/main/main.js, the two steps up lead to dist, so the map is read
  // from dist/renderer under the script's own path.
  const mapPath = join(MAIN_SCRIPT, "../../renderer", `${new URL(script).pathname}.map`);
  const images = [{ code_file: script, debug_id: JSON.parse(readFileSync(mapPath, "utf8")).debugId }];
  await expect.poll(() => app.services.errorReports()).toMatchObject([{ debug_meta: { images } }]);
});

function eventsTaken({ services }: Korvane): unknown[] {
  const taken = services.calls({ service: "analytics" }).filter(({ status }) => status === 200);
  return taken.flatMap(({ body }) => Object(body).events);
}

test("named events arrive with company, device and version, also after the service was away; wrong ones never", async () => {
  const app = await launch();
  const earlier = app.log().length;
  await app.signIn();
  // The panels report that they open, which they mustn't do in the middle of the sign-out.
  await app.page.waitFor(HOME_FIELD);
  const openApp = (properties: object) => app.page.call("telemetry.track", "appstore_app_open", properties);
  const eventsNamed = (name: string) => eventsTaken(app).filter((event) => Object(event).event_type === name);

  const comeBack = app.services.addFault({ path: "/2/httpapi", drop: "before" });
  await openApp({ app_id: "while away" });
  // Dropped calls are recorded too, so this waits until the event has been sent and lost. Only
  // then does the service come back.
  await expect.poll(() => JSON.stringify(app.services.calls({ service: "analytics" }))).toContain("while away");
  comeBack();
  await openApp({ app_id: "forged", company_id: "c2" });
  await openApp({ app_id: "shop" });

  const deviceId = createDevice(process.platform, createRecordingLogger()).computeDeviceId();
  // Lists must match in length: neither the event whose request was dropped nor the one with a
  // forged company may be among those taken, so "shop" stands alone.
  await expect
    .poll(() => eventsNamed("appstore_app_open"))
    .toMatchObject([
      {
        user_id: "a1",
        groups: { company_id: "c1" },
        event_properties: {
          app_id: "shop",
          client_platform: process.platform,
          ...(deviceId && { device_id: deviceId }),
        },
        user_properties: { app_version: version, company_name: "Acme", display_name: "Ann Lee" },
      },
    ]);

  await app.page.call("authAPI.logout");
  await expect.poll(() => eventsNamed("logout_succeeded")).toMatchObject([{ user_id: "a1" }]);
  // Lines from before the sign-in are cut off. Of what follows, the refusal of the forged event
  // must be the only complaint, with no unhandled rejection.
  const complaints = app
    .log()
    .slice(earlier)
    .filter(({ message }) => /^\[telemetry\] event|unhandledRejection/.test(message));
  expect(complaints).toMatchObject([
    { message: expect.stringContaining("company_id is reserved for Main"), user: { accountId: "a1", companyId: "c1" } },
  ]);
});

test("a page that crashes is reported, and the launch's whole log goes with it", async () => {
  const app = await launch();
  await expect.poll(() => existsSync(app.paths.logShipperCursorPath)).toBe(true);
  await app.page.crash();

  await expect.poll(() => reportedCodes(app)).toEqual(["PROCESS_LOST"]);
  await expect
    .poll(() => shippedLines(app).map(({ message }) => message))
    .toEqual(
      expect.arrayContaining([
        expect.stringContaining("[bootstrap:infra]"),
        expect.stringContaining("[main][render-process-gone]"),
      ]),
    );
  // The window has come back for whoever is next.
  await expect.poll(() => app.page.evaluate(() => document.readyState)).toBe("complete");
});

test("after a kill the next start reports one lost process with the masked end of its log, once the service is back", async () => {
  const killed = await launch();
  await untilReady(killed);
  await warnInPage(killed, "[page] ann@acme.example sent Bearer abcdefgh123");
  const pid = await killed.mainPid();
  // SIGKILL leaves the process no chance to clean up, so the journal of its session stays behind
  // for the next start to find.
  process.kill(pid, "SIGKILL");
  await killed.exited;
  await killed.stop();

  const comeBack = killed.services.addFault({ path: "/api/*", drop: "before" });
  const next = await killed.launchAgain();
  await next.services.wait({ service: "error-reports", count: 2 });
  // Two attempts have been made and dropped by now. The journal must outlive them, or the loss
  // would go untold.
  expect(hasJournal(next, "crash-session.pending.json")).toBe(true);
  comeBack();
  await expect.poll(() => hasJournal(next, "crash-session.pending.json")).toBe(false);

  await untilReady(next);
  // An orderly restart and quit follow, to show that they add no second report of a lost process.
  const last = await next.restart();
  await untilReady(last);
  await last.quit();
  const lastWords = expect.stringContaining("renderer warn [page] ***@*** sent Bearer [redacted]");
  expect(last.services.errorReports()).toMatchObject([
    {
      tags: { error_code: "MAIN_PROCESS_LOST" },
      contexts: { failure: { previousPid: pid }, log_tail: { entries: expect.arrayContaining([lastWords]) } },
    },
  ]);
  expect(JSON.stringify(last.services.errorReports())).not.toContain(last.home);
});
