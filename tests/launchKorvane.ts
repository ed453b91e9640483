import { existsSync, mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type LocalServices, type LocalServicesOptions, startLocalServices } from "@korvane/local-services";
import {
  killAll,
  type LaunchedApp,
  type LaunchOptions,
  launchApp,
  processFamily,
  type TestPage,
} from "@korvane/shell/testing";
import { expect, onTestFinished } from "vitest";
import { RELEASE_CHANNEL } from "#shared/release.ts";
import { getAppProfile } from "../src/main/app/appProfile.ts";
import { resolveUserDataPaths, type UserDataPaths } from "../src/main/app/userDataPaths.ts";
import { mainLogPath } from "../src/main/telemetry/log/logFile.ts";
import type { LogLine } from "../src/main/telemetry/log/MainLog.ts";

export const MAIN_SCRIPT = join(import.meta.dirname, "../dist/main/main.js");
const BOARD_TEMPLATES = join(import.meta.dirname, "../packages/agent-core/catalog/board-templates");

interface Launch extends Omit<LaunchOptions, "home"> {
  /** Of another build than the one in dist/. */
  mainScript?: string;
}

/** As the local services' seed has them: a1 (c1, c2, the suspended c3), a2 (c1) and the disabled a3 (c1). */
interface Person {
  account?: string;
  company?: string;
}

/** Keeps what ends or removes something, to be run in reverse order. It is told whether the test has failed. */
type AtEnd = (end: (hasFailed: boolean) => unknown) => void;

export interface KorvaneOptions extends Launch {
  services?: LocalServicesOptions;
  /** Signs in before the test begins: `true` is Ann at Acme. */
  signIn?: true | Person;
  /** Runs before the first launch: the place to put files into the profile or faults into the services. */
  prepare?(machine: Machine): unknown;
  /** By default everything ends with the test. */
  atEnd?: AtEnd;
}

/** What outlives a launch: the user's home, and the services that play the cloud. */
interface Machine {
  home: string;
  paths: UserDataPaths;
  services: LocalServices;
  atEnd: AtEnd;
}

export interface Korvane extends LaunchedApp, Machine {
  /** The main window's page. */
  page: TestPage;
  /** Of all launches in this home. Unlike `processIds` it also finds a browser whose main process is gone. */
  allProcessIds(): number[];
  /** The main log, of all launches in this home. */
  log(): LogLine[];
  /** The lines of process-health.jsonl. */
  healthJournal(): HealthRecord[];
  /** While nobody is signed in: opens the sign-in page, continues there, and waits until the session is committed. */
  signIn(person?: Person): Promise<void>;
  /** Starts the application once more in the same home, beside whatever still runs. */
  launchAgain(launch?: Launch): Promise<Korvane>;
  /** Quits in order, then launches again. */
  restart(launch?: Launch): Promise<Korvane>;
  /** A second home with the same services, for as long as this one. Ann signs in there, too. */
  launchOnOtherComputer(launch?: Launch): Promise<Korvane>;
}

export type HealthRecord = { type: string; observer: "detached" | "utility" } & Record<string, unknown>;

/** The built application in a fresh home, with local services of its own. All of it is gone when the test ends. */
export async function launchKorvane(options: KorvaneOptions = {}): Promise<Korvane> {
  const { services: serviceOptions, prepare, signIn: person, atEnd = withTheTest, ...launch } = options;
  const services = await startLocalServices({ boardTemplatesDir: BOARD_TEMPLATES, ...serviceOptions });
  atEnd(() => services.close());
  const machine = createMachine(services, atEnd);
  await prepare?.(machine);
  const korvane = await launchOn(machine, launch);
  if (person) await korvane.signIn(person === true ? {} : person);
  return korvane;
}

/** With a fresh home, which goes once the launches in it have ended. */
function createMachine(services: LocalServices, atEnd: AtEnd): Machine {
  const home = mkdtempSync(join(tmpdir(), "korvane-home-"));
  atEnd(async () => {
    await killAll(() => processFamily(home));
    rmSync(home, { recursive: true, force: true, maxRetries: 5 });
  });
  const paths = resolveUserDataPaths(join(home, ".config", getAppProfile(RELEASE_CHANNEL).appName));
  services.writeSettings(paths.userDataDir);
  return { home, paths, services, atEnd };
}

const withTheTest: AtEnd = (end) =>
  onTestFinished(async ({ task }) => {
    await end(task.result?.state === "fail");
  });

async function launchOn(machine: Machine, launch: Launch): Promise<Korvane> {
  const { home, paths, services } = machine;
  const { mainScript = MAIN_SCRIPT, ...options } = launch;
  const env = { ...services.env, ...launch.env };
  const app = await launchApp(mainScript, { ...options, home, env });
  machine.atEnd(async (hasFailed) => {
    const unanswered = app.unanswered();
    await app.stop();
    if (!hasFailed) return;
    console.log(`The application's last output:\n${app.output().slice(-6000)}`);
    if (unanswered.length > 0) console.log("It hasn't answered these steps of the test:", unanswered);
  });
  // The arguments were for that launch; the desktop and the environment stay as they are.
  const launchAgain = (next: Launch = {}) => launchOn(machine, { ...launch, args: [], ...next });
  return {
    ...app,
    ...machine,
    page: app.test.page(),
    allProcessIds: () => processFamily(home),
    log: () => readJsonLines(mainLogPath(paths.userDataDir)),
    healthJournal: () => readJsonLines(paths.healthJournalPath),
    signIn: (person) => signIn(app.test.page(), services, person),
    launchAgain,
    async restart(next) {
      await app.quit();
      return launchAgain(next);
    },
    async launchOnOtherComputer(next) {
      const other = await launchOn(createMachine(services, machine.atEnd), { ...launch, args: [], ...next });
      await other.signIn();
      return other;
    },
  };
}

async function signIn(page: TestPage, services: LocalServices, { account = "a1", company = "c1" }: Person = {}) {
  services.patchState({ visitor: { account, company } });
  const announced = async () => (await page.heard("authAPI.onAppContext")).length;
  const before = await announced();
  await page.call("authAPI.openLoginBrowser", { attemptId: "test", url: `${services.consoleUrl}/auth/login` });
  await expect.poll(announced, { timeout: 30_000 }).toBeGreaterThan(before);
}

function readJsonLines<Line>(path: string): Line[] {
  // What follows the last line feed is still being written.
  const lines = existsSync(path) ? readFileSync(path, "utf8").split("\n").slice(0, -1) : [];
  return lines.map((line) => JSON.parse(line));
}
