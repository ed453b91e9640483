/*
 * Runs the shipper against real files in a temporary folder, with only the clock and the network
 * replaced. Time moves when a test calls tickAfter, which also runs one tick, and no timer is
 * started. What the service accepted is unpacked and collected, so the tests compare the messages
 * that arrived, their order and their grouping.
 */
import { readdirSync, renameSync, writeFileSync } from "node:fs";
import { gunzipSync } from "node:zlib";
import { expect, test, vi } from "vitest";
import { temporaryFolder } from "../../app/temporaryFolder.fixture.ts";
import { resolveUserDataPaths } from "../../app/userDataPaths.ts";
import { createLog } from "../diagnostics.fixture.ts";
import { rotatedLogPath, type StoredLogLine } from "../log/logFile.ts";
import { LogShipper } from "./LogShipper.ts";
import { PendingLogBatches } from "./PendingLogBatches.ts";
import { packLogBatches } from "./packLogBatches.ts";

const entriesOf = (body: unknown): StoredLogLine[] => JSON.parse(gunzipSync(body as Uint8Array).toString()).entries;

/**
 * The first tick finds no stored cursor, so it ships nothing and sets the cursor at the end of the
 * log. The line written before it must therefore be missing from what the ordinary ticks ship.
 */
async function setUp() {
  const paths = resolveUserDataPaths(temporaryFolder());
  const log = createLog(paths.userDataDir);
  const batches: StoredLogLine[][] = [];
  const status = vi.fn(() => 204);
  let now = 1e12;
  const fetch: typeof globalThis.fetch = async (_url, request) => {
    // A status mock that throws makes this fetch reject, which stands for a failed connection.
    const response = new Response(null, { status: status() });
    if (response.ok) batches.push(entriesOf(request?.body));
    return response;
  };
  // Every launch shares the folder, the log and the clock, but starts with an empty buffer and the
  // cursor found on disk.
  function launch() {
    const options = { endpoint: "https://logs.invalid", apiKey: "key", homeDir: "/home/ann" };
    const shipper = new LogShipper({ ...options, paths, log, fetch, now: () => now });
    const tickAfter = (seconds: number) => {
      now += seconds * 1000;
      return shipper.tick();
    };
    return { shipper, tickAfter };
  }
  log.warn("from before the very first start");
  const first = launch();
  await first.tickAfter(0);
  const shipped = () => batches.flat().map(({ message }) => message);
  return { ...first, launch, paths, log, batches, status, shipped };
}

test("warnings and errors go masked, after 30 s or once there are 50", async () => {
  const { log, tickAfter, batches } = await setUp();
  log.setLogContext({ accountId: "13812345678", companyId: "c1" });
  log.info("stays here");
  log.error("for ann@acme.example", { stack: "at /home/ann/app.js" });
  await tickAfter(20);
  expect(batches).toEqual([]);
  await tickAfter(10);
  expect(batches).toMatchObject([
    [{ message: "for ***@***", stack: "at ~/app.js", user: { accountId: "13812345678" } }],
  ]);
  // Only 10 s have passed since the last flush, so it is the count of 50 that sends these.
  for (let n = 0; n < 50; n++) log.warn("again");
  await tickAfter(10);
  expect(batches.map(({ length }) => length)).toEqual([1, 50]);
});

test("it keeps its place when the log is rotated or emptied", async () => {
  const { log, tickAfter, shipped } = await setUp();
  log.warn("end of the old file");
  renameSync(log.path(), rotatedLogPath(log.path()));
  // No log exists at the path during this tick, so the cursor has to stay as it is for the next
  // one to find the renamed file by its inode.
  await tickAfter(1);
  log.warn("start of the new file");
  await tickAfter(30);
  // Emptying keeps the inode. The new message is 16 characters shorter than the last one and the
  // broken line adds 10 bytes, so the file ends before the old offset and is read from 0.
  writeFileSync(log.path(), "half a li\n");
  log.warn("short");
  await tickAfter(30);
  expect(shipped()).toEqual(["end of the old file", "start of the new file", "short"]);
});

test.each(["quits", "is killed"])("buffered lines arrive once when the process %s", async (end) => {
  const { log, shipper, tickAfter, launch, shipped, paths } = await setUp();
  log.warn("buffered");
  await tickAfter(10);
  log.warn("unread");
  // A quit puts both lines into one pending file and stores the cursor behind them. After a kill
  // the stored cursor still lies before "buffered", so the next launch reads both again.
  if (end === "quits") {
    shipper.stop();
    expect(readdirSync(paths.pendingLogsDir)).toHaveLength(1);
  }
  await launch().tickAfter(30);
  // A second launch would repeat the lines if the first had left its cursor or its pending file
  // behind.
  await launch().tickAfter(30);
  expect(shipped()).toEqual(["buffered", "unread"]);
});

test("after a failure it waits 20 s, then 40 s, and sends everything in order", async () => {
  const { log, tickAfter, status, shipped, shipper, paths } = await setUp();
  status.mockReturnValueOnce(503).mockImplementationOnce(() => JSON.parse("{"));
  const tries: number[] = [];
  // The tries fall at 30 s and 50 s. At 89 s the three younger lines are flushed as a second
  // batch, but the wait lasts until 90 s.
  for (const seconds of [30, 19, 1, 39]) {
    log.warn(`after ${seconds}`);
    await tickAfter(seconds);
    tries.push(status.mock.calls.length);
  }
  // Two overlapping ticks must share one upload run; otherwise each batch could arrive twice.
  await Promise.all([tickAfter(1), shipper.tick()]);
  expect(tries).toEqual([1, 1, 2, 2]);
  expect(shipped()).toEqual(["after 30", "after 19", "after 1", "after 39"]);
  expect(readdirSync(paths.pendingLogsDir)).toEqual([]);
});

test.each([400, 413, 422])("a batch refused with %i is dropped, and the next goes", async (refusal) => {
  const { log, tickAfter, status, shipped } = await setUp();
  status.mockReturnValueOnce(refusal);
  for (const message of ["refused", "welcome"]) {
    log.warn(message);
    await tickAfter(30);
  }
  expect(shipped()).toEqual(["welcome"]);
});

test("a batch that can't be stored is still sent", async () => {
  const { log, tickAfter, paths, shipped } = await setUp();
  // Storing now throws and no pending file can be listed, so the batch can arrive only by the
  // direct upload in flush.
  writeFileSync(paths.pendingLogsDir, "a file in the folder's place");
  log.warn("disk trouble");
  await tickAfter(30);
  expect(shipped()).toEqual(["disk trouble"]);
});

test("a crash snapshot holds every line of this launch and none of another", async () => {
  const { log, shipper, paths, shipped } = await setUp();
  // A second log writes to the same file under another session, and its line is left out although
  // it is an error.
  createLog(paths.userDataDir).error("of the watchdog");
  log.info("a step");
  await shipper.shipCrashSnapshot();
  expect(shipped()).toEqual(["from before the very first start", "a step"]);
});

test("a batch ends at 500 entries or 2 MiB", () => {
  const line = { level: "warn", message: "short" };
  // The long message has 2,500,000 bytes, over the 2,097,152 allowed. It still goes, in a batch of
  // its own, and the line after it needs a new one.
  const lines = [...Array(1200).fill(line), { ...line, message: "long ".repeat(500_000) }, line];
  expect(packLogBatches(lines, "").map((body) => entriesOf(body).length)).toEqual([500, 500, 200, 1, 1]);
});

test("the pending folder drops its oldest beyond 200 files or 20 MiB", () => {
  const folder = temporaryFolder();
  const pending = new PendingLogBatches(folder, () => 2000);
  for (let n = 0; n < 200; n++) writeFileSync(`${folder}/${1000 + n}-id.gz`, "x");
  pending.store(Buffer.from("x"));
  expect([pending.paths().length, pending.paths()[0]]).toEqual([200, `${folder}/1001-id.gz`]);
  // Together with the two newest one-byte files this makes exactly 20 MiB, which is still allowed;
  // the next older file exceeds it.
  pending.store(Buffer.alloc(20 * 1024 * 1024 - 2));
  expect(pending.paths()).toHaveLength(3);
});
