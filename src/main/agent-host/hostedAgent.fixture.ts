/*
 * Sets up an agent host for a test, with real host, session keeper and IPC code around an
 * in-memory shell and recording doubles. Forking the agent service creates a PlayedAgent, which
 * the test drives through `agents` or `agent()`. The `session` object is the shared state: the
 * host, the keeper and the quit check read it when they need it, so a test changes the sign-in or
 * starts a transition by assigning to it. Time moves only through the faked timers.
 */
import type { AppContext } from "@korvane/protocol";
import { resolveServiceSettings } from "@korvane/settings";
import type { BridgeScript } from "@korvane/shell/bridge";
import { createTestShell } from "@korvane/shell/testing";
import { onTestFinished, vi } from "vitest";
import { createRecordingReporter } from "#shared/failures/recordingReporter.fixture.ts";
import { createRecordingLogger } from "#shared/logging/recordingLogger.fixture.ts";
import { startBridge } from "../../bridge/startBridge.ts";
import { IpcRegistry } from "../app/IpcRegistry.ts";
import { createBroadcast } from "../app/pageEvents.ts";
import { temporaryFolder } from "../app/temporaryFolder.fixture.ts";
import { resolveUserDataPaths } from "../app/userDataPaths.ts";
import { AgentContextKeeper } from "../auth/session/AgentContextKeeper.ts";
import { agentOperations } from "../auth/sessionAgent.ts";
import { type AgentHostOptions, createAgentHost } from "./AgentHost.ts";
import { AgentRef } from "./AgentRef.ts";
import { AgentTroubles } from "./AgentTroubles.ts";
import { registerAgentIpc } from "./agentIpc.ts";
import { PlayedAgent, settled } from "./playedAgent.fixture.ts";
import { AGENT_SERVICE_NAME } from "./process/AgentSupervisor.ts";

export const ACME: AppContext = { accountId: "ann", companyId: "acme" };
export const BOLT: AppContext = { accountId: "ann", companyId: "bolt" };

export interface HostedAgentOptions extends Partial<AgentHostOptions> {
  /** The committed context; Ann at Acme unless it says null. */
  signedIn?: AppContext | null;
  /** A deaf page never answers for its port. */
  bridge?: "real" | "deaf";
}

/** The host with its channels on the in-memory shell: one window, played agent processes, and the test's clock. */
export async function hostAgent({ signedIn = ACME, bridge = "real", ...overrides }: HostedAgentOptions = {}) {
  // Has to run before `Date.now` is handed to the host below, or the host would keep the real
  // clock. Timer functions that aren't listed stay real.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const agents: PlayedAgent[] = [];
  // The shell needs this function for its helpers, and this function needs the shell. It works
  // because `shell` is read only when `exit` is called.
  const exit = (code: number): Promise<void> => shell.test.exitHelper(AGENT_SERVICE_NAME, code);
  const real: BridgeScript = (page) => void startBridge(page, createRecordingLogger());
  const shell = createTestShell({
    bridges: { real, deaf: () => {} },
    helpers: { [AGENT_SERVICE_NAME]: (parent) => void agents.push(new PlayedAgent(parent, exit)) },
  });
  const fork = vi.spyOn(shell.processes, "fork");
  const paths = resolveUserDataPaths(temporaryFolder());
  const session = {
    context: signedIn,
    isQuitting: false,
    /** While it is set, the test moves the agent itself, as a change of the session does. */
    transition: null as Promise<unknown> | null,
    // A getter, so each read follows the current context; without one the token is null as well.
    get commitment() {
      return { context: session.context, accessToken: session.context && "token", expired: false };
    },
    // The returned check looks at the transition when it is called, not when the watch began, and
    // is false while one is set.
    watch: () => (): boolean => !session.transition,
    // Clears the transition once it has resolved. One that rejects makes this reject too and stays
    // set.
    async whenSettled(): Promise<void> {
      await session.transition;
      session.transition = null;
    },
  };
  const log = createRecordingLogger();
  // The same recorders go to the host, the troubles and the IPC handlers and are returned as well,
  // so a test sees calls from all of them in one place. The broadcast is a spy around the real
  // one, so windows still receive the events.
  const given = {
    log,
    broadcast: vi.fn(createBroadcast(shell.windows, log)),
    reporter: { ...createRecordingReporter(), captureError: vi.fn() },
    companySwitchDiagnostics: { current: vi.fn().mockReturnValue(null), record: vi.fn() },
    browserMode: {
      attachBrowserBridgeListener: vi.fn(),
      browserServer: { setChatConfig: vi.fn(), clearChatConfig: vi.fn() },
    },
    telemetry: { track: vi.fn() },
    onRawAgentMessage: vi.fn(),
    onContextReady: vi.fn(),
    onContextFailed: vi.fn(),
    contextLifecycleGenerationRef: { current: 0 },
  };
  const agentRef = new AgentRef({ testTagPath: paths.testTagPath, isQuitting: () => session.isQuitting, log });
  // The agent is looked up through a function because the reference is started only further down.
  const agentContext = new AgentContextKeeper(
    session,
    agentOperations(() => agentRef.current, log),
  );
  const troubles = new AgentTroubles({ ...given, korvaneHome: paths.userDataDir });
  // The overrides are spread last and win, but they reach the host alone: the IPC handlers and the
  // returned recorders keep the values set up above.
  const host = agentRef.start((testTag) =>
    createAgentHost({
      ...given,
      shell,
      testTag,
      entryPath: "agent.js",
      env: {},
      settings: resolveServiceSettings({ env: {}, stored: {}, isPackaged: false, localServicesDir: "" }),
      korvaneHome: paths.korvaneHome,
      sidecar: null,
      now: Date.now,
      getReadyContext: () => session.context,
      agentContext,
      troubles,
      mainSupervisorIpcSurface: {},
      ...overrides,
    }),
  );
  // Registered before the first window opens, so that its page finds the handlers in place.
  registerAgentIpc(new IpcRegistry(shell.channels), { ...given, agentRef, agentContext, troubles, paths });

  async function openWindow(bridge: string, page = "index.html") {
    const window = shell.windows.create({ page, bridge, width: 800, height: 600 });
    await settled();
    return window;
  }

  // The fields are evaluated in order, so the window is open by the time the shell is asked for
  // its page. `agents` is the live array and grows with every fork; before the first one,
  // `agent()` gives undefined in spite of its cast.
  return {
    ...given,
    shell,
    paths,
    session,
    agentRef,
    host,
    troubles,
    agents,
    fork,
    exit,
    openWindow,
    window: await openWindow(bridge),
    page: shell.test.page(),
    /** The process that was forked last. */
    agent: () => agents.at(-1) as PlayedAgent,
    // Advances the faked clock, then lets the work that the timers set off settle, so a test can
    // assert right after awaiting it.
    pass: (ms: number) => vi.advanceTimersByTimeAsync(ms).then(settled),
    // The payloads sent on one channel, in the order of the calls, without the broadcast options.
    broadcasts: (channel: string) =>
      given.broadcast.mock.calls.filter(([name]) => name === channel).map(([, payload]) => payload as Broadcast),
    reportedCodes: () => given.reporter.reports.map(({ code }) => code),
  };
}

type Broadcast = Record<string, unknown>;
