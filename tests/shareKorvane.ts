import { isEqual } from "es-toolkit";
import { afterAll, onTestFinished } from "vitest";
import { type Korvane, type KorvaneOptions, launchKorvane } from "./launchKorvane.ts";

interface Own extends Pick<KorvaneOptions, "prepare"> {
  locale?: string;
}

/**
 * One application for those tests of a file that don't need a launch of their own, which costs more than most of them
 * do. Each test gets it with a page that has just loaded, the same person signed in, and no faults or recorded calls in
 * the services. What else is in the services' state and in the profile stays, so a test puts back what would disturb
 * others. It may start the application again. After a test that fails or leaves it ended, the next gets a fresh home.
 * So does a test that gives something to prepare; those after it go on there. The page that a test gets has loaded in
 * the system's language that it gives; without one, in that of the test before.
 */
export function shareKorvane(options: KorvaneOptions = {}, launch = launchKorvane): (own?: Own) => Promise<Korvane> {
  let launches: Korvane[] = [];
  let ends: ((hasFailed: boolean) => unknown)[] = [];

  async function endAll(hasFailed: boolean): Promise<void> {
    const all = ends.reverse();
    [launches, ends] = [[], []];
    for (const end of all) await end(hasFailed);
  }
  afterAll(() => endAll(false));

  function keep(app: Korvane): Korvane {
    launches.push(app);
    return {
      ...app,
      launchAgain: async (next) => keep(await app.launchAgain(next)),
      restart: async (next) => keep(await app.restart(next)),
    };
  }

  return async ({ locale, ...own } = {}) => {
    onTestFinished(async ({ task }) => {
      if (task.result?.state === "fail") await endAll(true);
    });
    const running = launches.findLast((app) => app.processIds().length > 0);
    if (running && !own.prepare) {
      if (locale) await running.test.set({ locale });
      await startOver(running, options);
      return keep(running);
    }
    await endAll(false);
    const state = { ...options.state, ...(locale && { locale }) };
    return keep(await launch({ ...options, ...own, state, atEnd: (end) => ends.push(end) }));
  };
}

async function startOver({ page, services, signIn }: Korvane, { signIn: wanted }: KorvaneOptions): Promise<void> {
  services.clearFaults();
  const context = await page.call("authAPI.getAppContext");
  const { account = "a1", company = "c1" } = wanted === true ? {} : (wanted ?? {});
  const isAsWanted = wanted && isEqual(context, { accountId: account, companyId: company });
  if (!isAsWanted) {
    if (context) await page.call("authAPI.logout");
    services.reset();
    services.setClock({ real: true });
  }
  await page.reload();
  services.clearCalls();
  if (wanted && !isAsWanted) await signIn({ account, company });
}
