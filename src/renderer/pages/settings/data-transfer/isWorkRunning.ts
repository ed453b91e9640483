import { raceWithTimeout } from "#shared/failures/raceWithTimeout.ts";
import { isStoreBrowserRunning } from "../../../shell/companies/companySwitch.ts";
import { isAgentWorking } from "../../../shell/isAgentWorking.ts";

/**
 * Whether an export, which closes the store browsers and restarts the agent, would cut something off. An agent that
 * doesn't answer must not stand in the way of a backup.
 */
export async function isWorkRunning(): Promise<boolean> {
  const answers = await Promise.all([isStoreBrowserRunning, isAgentWorking].map((ask) => raceWithTimeout(ask)));
  return answers.includes(true);
}
