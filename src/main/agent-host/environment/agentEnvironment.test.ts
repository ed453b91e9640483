/*
 * Checks which variables the agent gets for a given environment, with the same stored settings
 * under every case. The table runs through inheritance, withheld names, trimming, refused
 * addresses and the older names, each row looking only at the variables it lists. The last test
 * covers what depends on the build being packaged: the SQLite tool and the rule that enables the
 * sidecar.
 */
import { join } from "node:path";
import { resolveServiceSettings, type Variables } from "@korvane/settings";
import { createTestShell } from "@korvane/shell/testing";
import { expect, test } from "vitest";
import { isSidecarEnabled } from "../langGraphSidecar.ts";
import { agentEnvironment } from "./agentEnvironment.ts";

/**
 * The fallbacks that show through when the environment gives no usable value. Changing one changes
 * the expected results in several rows.
 */
const stored = {
  KORVANE_BUSINESS_ORIGIN: "https://api.example",
  KORVANE_GATEWAY_ORIGIN: "https://gateway.example",
  KORVANE_ERROR_REPORT_DSN: "https://key@reports.example/1",
  KORVANE_AGENT_BOARD_PUBLISH_URL: "https://boards.example",
  OSS_BUCKET: "bucket",
};

function environmentFor(env: Variables, shell = createTestShell()) {
  // The packaged flag comes from the same shell that agentEnvironment gets, so the settings and
  // the environment can't disagree about the build.
  const settings = resolveServiceSettings({ env, stored, isPackaged: shell.app.isPackaged, localServicesDir: "" });
  return agentEnvironment({ env, settings, shell, korvaneHome: "/home/agent", testTag: null }, "bearer");
}

const custom = { KORVANE_GATEWAY_ORIGIN: " https://custom.example/ " };

// Each row holds the given variables, then the expected ones, where undefined means that the agent
// must not get the name. A blank KORVANE_AUTH_BASE is expected back as " ": resolveGatewayEnv
// drops blanks, so the inherited value beneath it stays.
test.each<[Variables, Variables]>([
  [{ PATH: "/bin" }, { PATH: "/bin", KORVANE_HOME: "/home/agent", KORVANE_SQLITE3_PATH: undefined }],
  [{}, { KORVANE_AUTH_BASE: "https://api.example", OSS_BUCKET: "bucket", KORVANE_ERROR_REPORTING_ENABLED: "1" }],
  [
    {},
    {
      KORVANE_AGENT_BOARD_PUBLISH_URL: "https://boards.example",
      KORVANE_ERROR_REPORT_DSN: stored.KORVANE_ERROR_REPORT_DSN,
    },
  ],
  [
    custom,
    { KORVANE_GATEWAY_ORIGIN: "https://custom.example/", DUNMERE_APP_BASE_URL: "https://gateway.example/dunmere-app" },
  ],
  [{ ...custom, DUNMERE_GATEWAY_URL: "  " }, { DUNMERE_GATEWAY_URL: "https://custom.example/dunmere-mcp" }],
  [{ DUNMERE_AI_GATEWAY_BASE_URL: "https://ai.example//" }, { DUNMERE_AI_GATEWAY_BASE_URL: "https://ai.example" }],
  [{}, { DUNMERE_AI_GATEWAY_BASE_URL: "https://gateway.example/ai/v1", KORVANE_AGENT_SCRIPTED: undefined }],
  [{ KORVANE_AGENT_SCRIPTED: "1" }, { KORVANE_AGENT_SCRIPTED: "1" }],
  [
    { KORVANE_AGENT_SCRIPTED: "1", DUNMERE_AI_GATEWAY_BASE_URL: "http://clear.example" },
    { KORVANE_AGENT_SCRIPTED: undefined, DUNMERE_AI_GATEWAY_BASE_URL: undefined },
  ],
  [{ KORVANE_GATEWAY_ORIGIN: "http://clear.example" }, { KORVANE_GATEWAY_ORIGIN: "https://gateway.example" }],
  [{ KORVANE_AGENT_BOARD_PUBLISH_URL: "http://clear.example" }, { KORVANE_AGENT_BOARD_PUBLISH_URL: undefined }],
  [{ KORVANE_API_BASE: " ", API_BASE_URL: "https://other.example" }, { KORVANE_API_BASE: "https://other.example" }],
  [
    { KORVANE_AUTH_BASE: " ", OSS_BUCKET: "" },
    { KORVANE_AUTH_BASE: " ", OSS_BUCKET: "" },
  ],
  [
    { ARK_API_KEY: "key", KORVANE_ERROR_REPORT_AUTH_TOKEN: "key" },
    { ARK_API_KEY: undefined, KORVANE_ERROR_REPORT_AUTH_TOKEN: undefined },
  ],
  [
    { KORVANE_HEAP_SNAPSHOT: "true", ARK_VIDEO_MODEL: " " },
    { KORVANE_HEAP_SNAPSHOT: undefined, ARK_VIDEO_MODEL: undefined },
  ],
  [
    { KORVANE_HEAP_SNAPSHOT: "1", ARK_VIDEO_MODEL: " m " },
    { KORVANE_HEAP_SNAPSHOT: "1", ARK_VIDEO_MODEL: "m" },
  ],
  [
    { QUORELL_ENV: "dev", KORVANE_ENV: "dev" },
    { QUORELL_ENV: "prod", KORVANE_ENV: "prod" },
  ],
  [{ KORVANE_PROMPT_SOURCE: " file " }, { KORVANE_PROMPT_SOURCE: " file ", QUORELL_PROMPT_SOURCE: "file" }],
  [{ KORVANE_LANGGRAPH_DEV_USER_ID: " new " }, { QUORELL_LANGGRAPH_DEV_USER_ID: "new" }],
  [
    { KORVANE_LANGGRAPH_DEV_USER_ID: "new", QUORELL_LANGGRAPH_DEV_USER_ID: "old" },
    { QUORELL_LANGGRAPH_DEV_USER_ID: "old" },
  ],
  [
    { KORVANE_HTTP_BEARER_TOKEN: "known", KORVANE_SQLITE3_BIN: " /sqlite " },
    { KORVANE_HTTP_BEARER_TOKEN: "bearer", KORVANE_SQLITE3_PATH: "/sqlite" },
  ],
])("with %j the agent gets %j", (env, expected) => {
  const environment = environmentFor(env);
  // Only the listed names are compared, so further variables don't fail a row, and an absent one
  // reads as undefined.
  expect(Object.keys(expected).map((name) => environment[name])).toEqual(Object.values(expected));
});

test("a packaged build brings its own SQLite tool, and only there does a channel enable the sidecar", () => {
  const shell = createTestShell({ isPackaged: true, platform: "win32" });
  // Built with the same `join` as the code under test, so the separators agree on any machine,
  // though the shell plays Windows.
  const tool = join(shell.app.path("resources"), "sqlite-tools", "sqlite3.exe");
  expect(environmentFor({}, shell).KORVANE_SQLITE3_PATH).toBe(tool);

  // KORVANE_ENV "dev" enables the sidecar only when the second argument is true.
  // KORVANE_LANGGRAPH_SIDECAR does so either way, even with spaces around its 1.
  const environments = [{}, { KORVANE_ENV: "dev" }, { KORVANE_LANGGRAPH_SIDECAR: " 1 " }];
  expect(environments.map((env) => isSidecarEnabled(env, true))).toEqual([false, true, true]);
  expect(environments.map((env) => isSidecarEnabled(env, false))).toEqual([false, false, true]);
});
