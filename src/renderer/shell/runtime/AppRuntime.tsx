/*
 * Ties the page to the main process while the component is mounted. The mount effect starts the
 * agent tracker, the session mirror and the followers, and one combined stop function undoes them
 * on unmount. The auth bootstrap writes to the shared app state, and the component reads
 * `bridgeReady` back from it to decide when the lazily loaded background services may mount.
 */
import { lazy, Suspense, useEffect } from "react";
import { AccessSync } from "../access/AccessSync.tsx";
import { followChatContext } from "../chat-environment/followChatContext.ts";
import { followCompanySwitchEnd } from "../companies/followCompanySwitchEnd.ts";
import { hasBridge } from "../hasBridge.ts";
import { followSignIn } from "../sign-in/signInFlow.ts";
import { useStartupTimeouts } from "../startup/useStartupTimeouts.ts";
import { useAppState, useAppStateStore } from "../state/useAppStateStore.ts";
import { stopAll } from "../stopAll.ts";
import { AgentTracker } from "./AgentTracker.ts";
import { followForcedLogouts } from "./followForcedLogouts.ts";
import { startAuthBootstrap } from "./startAuthBootstrap.ts";

const BackgroundServices = lazy(async () => ({
  default: (await import("./BackgroundServices.tsx")).BackgroundServices,
}));

/** Keeps the app state in step with the main process for the whole life of the page. It draws only dialogs. */
export function AppRuntime() {
  const knowsSession = useAppState(({ bootstrap }) => bootstrap.bridgeReady);
  useEffect(followMainProcess, []);
  useStartupTimeouts();
  return (
    <>
      <AccessSync />
      <Suspense>{knowsSession && <BackgroundServices />}</Suspense>
    </>
  );
}

function followMainProcess(): (() => void) | undefined {
  const sink = useAppStateStore.getState();
  // `void` makes this return undefined, so React gets no cleanup: without a bridge nothing was
  // started.
  if (!hasBridge()) return void sink.failBootstrap("bridge-unavailable");
  // Made before the followers because `followChatContext` needs its `onContext`.
  const agent = new AgentTracker(window.agentAPI);
  return stopAll(
    () => agent.stop(),
    startAuthBootstrap({ authAPI: window.authAPI, sink }).stop,
    followChatContext(agent.onContext),
    followSignIn(),
    followForcedLogouts(),
    followCompanySwitchEnd(),
  );
}
