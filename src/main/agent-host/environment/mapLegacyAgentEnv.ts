/*
 * Gives settings their QUORELL_ names: values mapped from KORVANE_ variables come first, those
 * already given under a QUORELL_ name override them, and the channel, version and prompt source
 * are set last.
 */
import type { Variables } from "@korvane/settings";
import { givenVariables, nonBlankVariables } from "./givenVariables.ts";

export const DEFAULT_PROMPT_SOURCE = "nacos";

export interface LegacyAgentEnvSources {
  appVersion: string;
  channel: string;
  env: Variables;
  testTag: string | null;
}

/** The variables under the earlier product's names, which parts of the agent may still read. */
export function mapLegacyAgentEnv({
  appVersion,
  channel,
  env,
  testTag,
}: LegacyAgentEnvSources): Record<string, string> {
  // With "new" under the KORVANE_ user id and "old" under the QUORELL_ one, "old" wins. The
  // inherited test tag is filtered out, so in this result the tag comes from `testTag` alone.
  return {
    ...nonBlankVariables({
      QUORELL_LANGGRAPH_DEV_ACCOUNT_ID: env.KORVANE_LANGGRAPH_DEV_ACCOUNT_ID,
      QUORELL_LANGGRAPH_DEV_COMPANY_ID: env.KORVANE_LANGGRAPH_DEV_COMPANY_ID,
      QUORELL_LANGGRAPH_DEV_USER_ID: env.KORVANE_LANGGRAPH_DEV_USER_ID,
      QUORELL_LANGGRAPH_DEV_TENANT_ID: env.KORVANE_LANGGRAPH_DEV_TENANT_ID,
      QUORELL_TEST_TAG: testTag ?? undefined,
    }),
    ...givenVariables(env, (name) => name.startsWith("QUORELL_") && name !== "QUORELL_TEST_TAG"),
    QUORELL_ENV: channel,
    QUORELL_APP_VERSION: appVersion,
    QUORELL_PROMPT_SOURCE:
      env.QUORELL_PROMPT_SOURCE?.trim() || env.KORVANE_PROMPT_SOURCE?.trim() || DEFAULT_PROMPT_SOURCE,
  };
}
