/*
 * Builds the variables that the agent or the development sidecar runs with. Both start from
 * commonEnvironment, which lays the resolved addresses, tracing, older names and the app's own
 * values over what is inherited. The agent then gets its token, prompt source and SQLite tool on
 * top, while the sidecar has its tracing resolved again. Since every layer is spread over the one
 * before, moving an entry changes which value wins.
 */
import { dirname, join } from "node:path";
import { resolveLangSmithTracingEnv } from "@korvane/agent-core";
import type { ServiceSettings, Variables } from "@korvane/settings";
import type { Shell } from "@korvane/shell";
import { APP_VERSION, RELEASE_CHANNEL } from "#shared/release.ts";
import { givenVariables, nonBlankVariables } from "./givenVariables.ts";
import { DEFAULT_PROMPT_SOURCE, mapLegacyAgentEnv } from "./mapLegacyAgentEnv.ts";
import { resolveGatewayEnv } from "./resolveGatewayEnv.ts";

export interface AgentEnvironmentSources {
  /** The main process's own. */
  env: Variables;
  /**
   * Has to be resolved from the same `env`, because resolveGatewayEnv combines the two.
   */
  settings: ServiceSettings;
  shell: Pick<Shell, "app" | "platform">;
  korvaneHome: string;
  testTag: string | null;
}

/** Never inherited as they are: secrets, paths that would lead out of the agent's home, and what is checked below. */
const WITHHELD = new Set([
  ...["AUTH_TOKEN", "DSN", "ORG", "PROJECT", "RELEASE", "URL"].map((name) => `KORVANE_ERROR_REPORT_${name}`),
  "KORVANE_DB_PATH",
  "KORVANE_CHECKPOINT_PATH",
  "KORVANE_HEAP_SNAPSHOT",
  "KORVANE_AGENT_BOARD_PUBLISH_URL",
  "KORVANE_SHELL_WEB_ORIGIN",
  "KORVANE_AGENT_SCRIPTED",
  "KORVANE_SERVICE_ORIGINS",
  "DUNMERE_AI_GATEWAY_BASE_URL",
  "ARK_API_KEY",
  "ARK_BASE_URL",
  "ARK_VIDEO_MODEL",
  "ALIBABA_VIDEO_BASE_URL",
]);

/** The agent's whole configuration. Later entries override earlier ones. */
export function agentEnvironment(sources: AgentEnvironmentSources, httpToken: string): Record<string, string> {
  const { env, shell } = sources;
  // Some withheld names return here in checked form: a heap snapshot setting of "true" is dropped
  // and "1" passes, and a blank video model is left out. The token comes last, so an inherited
  // KORVANE_HTTP_BEARER_TOKEN can't replace it.
  return {
    ...commonEnvironment(sources),
    ...(env.KORVANE_HEAP_SNAPSHOT === "1" && { KORVANE_HEAP_SNAPSHOT: "1" }),
    ...nonBlankVariables({
      ARK_VIDEO_MODEL: env.ARK_VIDEO_MODEL,
      ALIBABA_VIDEO_BASE_URL: env.ALIBABA_VIDEO_BASE_URL,
    }),
    ...givenVariables({
      KORVANE_RUNTIME_MODE: "desktop",
      KORVANE_PROMPT_SOURCE: env.KORVANE_PROMPT_SOURCE ?? DEFAULT_PROMPT_SOURCE,
      KORVANE_SQLITE3_PATH: env.KORVANE_SQLITE3_BIN?.trim() || packagedSqliteTool(shell),
      KORVANE_HTTP_BEARER_TOKEN: httpToken,
    }),
  };
}

/** That of the development sidecar, which the context is still to be added to. */
export function sidecarEnvironment(sources: AgentEnvironmentSources): Record<string, string> {
  const env = commonEnvironment(sources);
  // Tracing is worked out once more from the finished variables, and the home is set after it so
  // that nothing in that result can displace it.
  return { ...env, ...resolveLangSmithTracingEnv(env), KORVANE_HOME: sources.korvaneHome };
}

function commonEnvironment({ env, settings, shell, korvaneHome, testTag }: AgentEnvironmentSources) {
  const { boardPublishing, shellWeb, errorReportDsn } = settings;
  // Computed up front because it is used twice: as input for the tracing variables, and then
  // spread after them so that it wins where names coincide.
  const legacy = mapLegacyAgentEnv({ appVersion: APP_VERSION, channel: RELEASE_CHANNEL, env, testTag });
  return {
    ...givenVariables(env, (name) => !WITHHELD.has(name)),
    KORVANE_ERROR_REPORTING_ENABLED: "1",
    ...resolveGatewayEnv(env, settings),
    ...nonBlankVariables({
      KORVANE_ERROR_REPORT_DSN: errorReportDsn,
      KORVANE_AGENT_BOARD_PUBLISH_URL: boardPublishing.configured ? boardPublishing.url : undefined,
      KORVANE_SHELL_WEB_ORIGIN: shellWeb.configured ? shellWeb.url : undefined,
    }),
    ...resolveLangSmithTracingEnv({ ...env, LANGSMITH_API_KEY: env.LANGSMITH_API_KEY?.trim() ?? "", ...legacy }),
    ...legacy,
    ...givenVariables({
      KORVANE_ENV: RELEASE_CHANNEL,
      KORVANE_APP_VERSION: APP_VERSION,
      KORVANE_WORKSPACE_RUNTIME_ROOT: join(shell.app.path("resources"), "workspace-runtime"),
      KORVANE_HOME: korvaneHome,
      KORVANE_USER_DATA: dirname(korvaneHome),
      KORVANE_TEST_TAG: testTag ?? undefined,
    }),
  };
}

function packagedSqliteTool({ app, platform }: AgentEnvironmentSources["shell"]): string | undefined {
  // Undefined makes givenVariables omit the entry, so outside a packaged build an inherited
  // KORVANE_SQLITE3_PATH stays in force.
  if (!app.isPackaged) return undefined;
  return join(app.path("resources"), "sqlite-tools", platform === "win32" ? "sqlite3.exe" : "sqlite3");
}
