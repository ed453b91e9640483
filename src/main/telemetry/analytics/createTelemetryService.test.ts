/*
 * Drives the telemetry service from track to the request body that reaches the test analytics
 * service, with a scripted session and a clock that stays at 5. setUp begins just after a switch
 * of company: the ready context is c2 while the known names are still those of c1, so an event has
 * to wait for the refresh unless a test changes that. The last table checks the device id alone,
 * with canned answers from the machine.
 */
import { createHash } from "node:crypto";
import { expect, test, vi } from "vitest";
import { createRecordingLogger } from "#shared/logging/recordingLogger.fixture.ts";
import { createDevice } from "../createDevice.ts";
import { startServices } from "../diagnostics.fixture.ts";
import { createTelemetryService, type TelemetrySession } from "./createTelemetryService.ts";

const CONTEXT = { accountId: "a1", companyId: "c2" };
/**
 * Has the ids of CONTEXT, so once the session returns it, the names fit and events stop waiting.
 */
const IDENTITY = { ...CONTEXT, displayName: "Ann", companyName: "Birch", orgUnitId: "u1", orgUnitName: "Sales" };
const EVENT = { event_name: "appstore_app_open", properties: { app_id: "shop" } };

async function setUp({ deviceId = "d1", hasKey = true } = {}) {
  const { services, settings } = await startServices();
  const auth = {
    getReadyContext: vi.fn<TelemetrySession["getReadyContext"]>(() => CONTEXT),
    getTelemetryIdentity: vi.fn(() => ({ ...IDENTITY, companyId: "c1", companyName: "Acme" })),
    refreshTelemetryIdentity: vi.fn(async (): Promise<void> => {
      // Gives way once, so the new names arrive after track has returned and not during the call.
      await Promise.resolve();
      auth.getTelemetryIdentity.mockReturnValue(IDENTITY);
    }),
  };
  const log = createRecordingLogger();
  // Passes requests on to the real fetch and records them, so a test can also prove that none was
  // made.
  const fetch = vi.fn(globalThis.fetch);
  // The sink trims this key to nothing, which is the same as having none.
  const analytics = hasKey ? settings.analytics : { ...settings.analytics, key: " " };
  const device = { computeDeviceId: () => deviceId };
  const { track } = createTelemetryService({ auth, analytics, platform: "win32", device, log, fetch, now: () => 5 });
  return {
    services,
    auth,
    log,
    fetch,
    track,
    calls: (count: number) => services.wait({ service: "analytics", count }),
  };
}

test("after a switch an event waits for the new company's names", async () => {
  const { track, calls } = await setUp();
  track("renderer", EVENT);
  // The names are those of c2, not the "Acme" that was known when track was called.
  expect((await calls(1))[0]?.body).toHaveProperty("events", [
    {
      event_type: "appstore_app_open",
      time: 5,
      user_id: "a1",
      groups: { company_id: "c2" },
      event_properties: { app_id: "shop", client_platform: "win32", company_id: "c2", event_time: 5, device_id: "d1" },
      user_properties: {
        display_name: "Ann",
        company_name: "Birch",
        org_unit_id: "u1",
        org_unit_name: "Sales",
        app_version: "0.0.0",
      },
    },
  ]);
});

test("an event that waits for the names still goes when the user signs out meanwhile", async () => {
  const { auth, track, calls, log } = await setUp();
  track("main", EVENT);
  // The context is gone before the refresh settles, so the event must use the one that track took
  // at its start.
  auth.getReadyContext.mockReturnValue(null);
  // This refresh began after the one in track and settles after it, so the event has been handed
  // over by the time the log is looked at.
  await auth.refreshTelemetryIdentity();
  expect(log.lines).toEqual([]);
  expect((await calls(1))[0]?.body).toHaveProperty("events.0.groups", { company_id: "c2" });
});

test("without names or a device id, and after a broken connection, events still go", async () => {
  const { services, auth, track, calls, log } = await setUp({ deviceId: "" });
  // A refresh that fails ends the wait too. The names at hand still belong to c1, so they are left
  // out and the app version goes alone.
  auth.refreshTelemetryIdentity.mockRejectedValue(new Error("offline"));
  // Breaks the connection of the first event only. That event is lost without a log line, and the
  // second must arrive regardless.
  services.addFault({ path: "/2/httpapi", drop: "before", times: 1 });
  track("agent", EVENT);
  track("agent", EVENT);
  const body = (await calls(2))[1]?.body;
  expect(body).toHaveProperty("events.0.user_properties", { app_version: "0.0.0" });
  expect(body).not.toHaveProperty("events.0.event_properties.device_id");
  expect(log.lines).toEqual([]);
});

test("without a key nothing leaves, and nothing fails", async () => {
  const { auth, track, fetch, log } = await setUp({ hasKey: false });
  // With fitting names the event is sent within track itself, so the next check needs no wait.
  auth.getTelemetryIdentity.mockReturnValue(IDENTITY);
  track("main", EVENT);
  expect([fetch.mock.calls, log.lines]).toEqual([[], []]);
});

// Each row holds a request, the event name that gets logged and a part of the reason. The first
// row breaks two rules and shows that the reserved key is noticed before the unknown name.
test.each([
  [
    { event_name: "nothing", properties: { company_id: "c" } },
    "nothing",
    "Telemetry property company_id is reserved for Main",
  ],
  [{ event_name: "nothing", properties: {} }, "nothing", "Unknown telemetry event nothing"],
  [{ ...EVENT, type: "telemetry:track" }, "appstore_app_open", "type"],
  [{ ...EVENT, properties: {} }, "appstore_app_open", "app_id"],
  [{ ...EVENT, event_name: "" }, "", "event_name"],
  [{ ...EVENT, event_name: 7 }, "unknown", "event_name"],
])("%j is rejected, where a right event is only dropped for want of a user", async (request, eventName, reason) => {
  const { auth, track, log } = await setUp();
  // Without a context nothing waits, so both lines are logged at once. The wrong request fails
  // before the context is asked for; the right one passes its checks and is dropped there.
  auth.getReadyContext.mockReturnValue(null);
  track("renderer", request);
  track("main", EVENT);
  expect(log.lines).toMatchObject([
    {
      message: "[telemetry] event rejected",
      details: [{ eventName, source: "renderer", reason: expect.stringContaining(reason) }],
    },
    { message: "[telemetry] event dropped without active context" },
  ]);
});

test.each([
  ["darwin", '  "IOPlatformSerialNumber" = "X"\n  "IOPlatformUUID" = "AB-12"\n', "AB-12"],
  ["win32", "\r\nHKEY\r\n    MachineGuid    REG_SZ    ab-12\r\n", "ab-12"],
  ["linux", "ab12\n", "ab12"],
  ["linux", "\n", ""],
  ["win32", null, ""],
])("the device id on %s is the digest of the hardware id, asked for once", (platform, output, hardwareId) => {
  // Parsing "{" throws, so a null output plays a machine whose command or file can't be read.
  const ask = vi.fn(() => output ?? JSON.parse("{"));
  const device = createDevice(platform, createRecordingLogger(), { run: ask, readFile: ask });
  // An empty hardware id stays "" and isn't hashed.
  const digest = hardwareId && createHash("sha256").update(hardwareId).digest("hex");
  // The elements are evaluated from left to right, so the count of 1 covers both readings before
  // it.
  expect([device.computeDeviceId(), device.getAppIdentity().deviceId, ask.mock.calls.length]).toEqual([
    digest,
    digest,
    1,
  ]);
});
