/*
 * Follows analytics events from the window to the local analytics service and checks what arrives,
 * and with which user, company, device and version. The steps build on each other in a single
 * launch: one event is sent during an outage, one is refused for its properties, one gets through,
 * and the logout adds the last. The closing look at the log relies on all of them having happened.
 */
import { expect, test } from "vitest";
import { createRecordingLogger } from "#shared/logging/recordingLogger.fixture.ts";
import { version } from "../package.json";
import { createDevice } from "../src/main/telemetry/createDevice.ts";
import { HOME_FIELD } from "./homeInWindow.ts";
import { type Korvane, launchKorvane } from "./launchKorvane.ts";

/**
 * Only requests answered with 200 count as taken, so one dropped by the fault is left out.
 * Object() lets a request without a body pass as one without events instead of throwing.
 */
function eventsTaken({ services }: Korvane): unknown[] {
  const taken = services.calls({ service: "analytics" }).filter(({ status }) => status === 200);
  return taken.flatMap(({ body }) => Object(body).events);
}

test("named events arrive with company, device and version, also after the service was away; wrong ones never", async () => {
  const app = await launchKorvane({ signIn: true });
  // The panels report that they open, which they mustn't do in the middle of the sign-out.
  await app.page.waitFor(HOME_FIELD);
  const openApp = (properties: object) => app.page.call("telemetry.track", "appstore_app_open", properties);
  const eventsNamed = (name: string) => eventsTaken(app).filter((event) => Object(event).event_type === name);

  // The fault is lifted only after the request with "while away" has been recorded. Lifted
  // earlier, the event might simply get through.
  const comeBack = app.services.addFault({ path: "/2/httpapi", drop: "before" });
  await openApp({ app_id: "while away" });
  await expect.poll(() => JSON.stringify(app.services.calls({ service: "analytics" }))).toContain("while away");
  comeBack();
  // A property named company_id is refused, and the complaint about it is expected at the end.
  await openApp({ app_id: "forged", company_id: "c2" });
  await openApp({ app_id: "shop" });

  // Computed here the same way, to compare with. When there is no id, the expectation leaves
  // device_id out instead of demanding an empty one. The array must match in length as well, so
  // neither "while away" nor "forged" may stand beside "shop".
  const deviceId = createDevice(process.platform, createRecordingLogger()).computeDeviceId();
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

  // The event about the logout must still carry the user who has just left.
  await app.page.call("authAPI.logout");
  await expect.poll(() => eventsNamed("logout_succeeded")).toMatchObject([{ user_id: "a1" }]);
  // Unhandled rejections are caught by the same pattern, so a single one would make the list
  // longer than the one complaint expected.
  const complaints = app.log().filter(({ message }) => /^\[telemetry\] event|unhandledRejection/.test(message));
  expect(complaints).toMatchObject([
    { message: expect.stringContaining("company_id is reserved for Main"), user: { accountId: "a1", companyId: "c1" } },
  ]);
});
