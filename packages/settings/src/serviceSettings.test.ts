/*
 * Checks which source wins for a service setting, when the local services apply, and which
 * addresses are accepted. Each case hands its sources to the resolver directly, so neither the
 * real environment nor a file plays a part. Most compare only the settings they name.
 */
import { expect, test } from "vitest";
import { resolveServiceSettings, type SettingSources, serviceVariablesIn, UNSET_ORIGIN } from "./serviceSettings.ts";

/**
 * With these defaults the local services apply, until a case adds something that rules them out.
 */
const resolve = (sources: Partial<SettingSources>) =>
  resolveServiceSettings({ env: {}, stored: {}, isPackaged: false, localServicesDir: "/local", ...sources });

test("the environment holds over the stored file, and that over the local services", () => {
  // The update feed has no variable of its own here, so it follows the release address, without
  // the slash at its end.
  const stored = { KORVANE_GATEWAY_ORIGIN: "https://stored.example", KORVANE_RELEASE_ORIGIN: "https://files.example/" };
  expect(resolve({ env: { KORVANE_GATEWAY_ORIGIN: "https://env.example" }, stored })).toMatchObject({
    gateway: { url: "https://env.example" },
    defaultGateway: { url: "https://stored.example" },
    updateFeed: { url: "https://files.example" },
    identity: { url: "http://127.0.0.1:18700" },
  });
});

// Each case is enough by itself. In the last, naming one service drops all the local ones, so the
// gateway is unset and not local.
test.each<Partial<SettingSources>>([
  { isPackaged: true },
  { env: { KORVANE_LOCAL_SERVICES: "off" } },
  { env: { API_BASE_URL: "https://id.example" } },
  { stored: { KORVANE_BUSINESS_ORIGIN: "https://api.example" } },
])("nothing local applies with %j", (sources) => {
  expect(resolve(sources)).toMatchObject({
    local: false,
    gateway: { url: UNSET_ORIGIN, configured: false },
    errorReportDsn: "",
    devLoginSession: "",
  });
});

test("a restart is given the variables that name services, and no others", () => {
  // Only the names count, so values such as "a" needn't be addresses.
  const given = { KORVANE_LOCAL_SERVICES: "off", API_BASE_URL: "a", KORVANE_UPDATE_FEED_BASE: "b", OSS_BUCKET: "c" };
  // The watchdog variable shows that the prefix alone isn't enough: the resolver has to ask for
  // the name.
  expect(serviceVariablesIn({ ...given, NODE_OPTIONS: "--inspect", KORVANE_WATCHDOG_TOKEN: "t" })).toEqual(given);
});

// Even a refused identity address turns the local services off, and the business address doesn't
// take its place.
test.each(["KORVANE_API_BASE", "API_BASE_URL"])("no token goes over plain http through %s", (name) => {
  expect(resolve({ env: { [name]: "http://id.example" } })).toMatchObject({
    local: false,
    identity: { url: UNSET_ORIGIN, configured: false },
    refused: [name],
  });
});

// The whole host name is judged, so a loopback address at its beginning isn't enough. The last one
// has no scheme and doesn't parse as a URL.
test.each([
  ["http://console.localhost:1", true],
  ["http://127.0.0.1.example.com", false],
  ["http://api.example", false],
  ["api.example", false],
])("%s is accepted: %s", (address, configured) => {
  expect(resolve({ env: { KORVANE_BUSINESS_ORIGIN: address } })).toMatchObject({
    business: { configured },
    refused: configured ? [] : ["KORVANE_BUSINESS_ORIGIN"],
  });
});
