/*
 * Asks both the main process and the agent for their context through the page, and polls until the
 * two agree with the expected one.
 */
import type { AppContext } from "@korvane/protocol";
import { expect } from "vitest";
import type { Korvane } from "./launchKorvane.ts";

export const ANN = { accountId: "a1", companyId: "c1" };
export const ANN_AT_BETA = { accountId: "a1", companyId: "c2" };
export const WANG = { accountId: "a2", companyId: "c1" };

/** Waits until the session has committed that context and the agent serves it. */
export async function expectEverybodyOn({ page }: Korvane, context: AppContext | null): Promise<void> {
  const views = async () => ({
    main: await page.call("authAPI.getAppContext"),
    agent: (await page.call("agentAPI.getContextState")).agentContext,
  });
  // Each poll reads both anew, so a moment when only one has switched is no failure.
  await expect.poll(views).toEqual({ main: context, agent: context });
}
