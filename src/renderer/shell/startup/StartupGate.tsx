/*
 * Maps the workbench's status to one screen and sets the start report beside it. Both are in the
 * same `Suspense`, so the starting screen shows while either waits for something to load. The cold
 * start mask and the company switch blocker stand outside it, so they stay in place when the
 * workbench suspends.
 */
import { Suspense, useEffect } from "react";
import { assertNever } from "#shared/assertNever.ts";
import { ChatEnvironmentProvider } from "../chat-environment/ChatEnvironmentProvider.tsx";
import { SignInPage } from "../sign-in/SignInPage.tsx";
import { useShellSlots } from "../slots/shellSlots.ts";
import { useWorkbenchStatus } from "../state/workbenchStatus.ts";
import { ColdStartMask } from "./ColdStartMask.tsx";
import { CompanySwitchBlocker } from "./CompanySwitchBlocker.tsx";
import { FatalScreen } from "./FatalScreen.tsx";
import { NetworkErrorScreen } from "./NetworkErrorScreen.tsx";
import { importPendingRendererPreferences } from "./pendingRendererPreferences.ts";
import { StartingScreen } from "./StartingScreen.tsx";
import { StartReport } from "./StartReport.tsx";
import { WorkspaceAccessBlocked } from "./WorkspaceAccessBlocked.tsx";

/** Decides what the main window shows. */
export function StartupGate() {
  // `void` keeps the call's result from React, which takes what an effect returns for its cleanup.
  useEffect(() => void importPendingRendererPreferences(), []);
  return (
    <>
      <Suspense fallback={<StartingScreen />}>
        <CurrentScreen />
        <StartReport />
      </Suspense>
      <ColdStartMask />
      <CompanySwitchBlocker />
    </>
  );
}

function CurrentScreen() {
  const status = useWorkbenchStatus();
  // The signed-in window's slots are filled later than the rest. Until then the starting screen
  // takes the workbench's place, and the subscription swaps it when the slot is filled.
  const Workbench = useShellSlots((slots) => slots.Workbench ?? StartingScreen);
  switch (status.kind) {
    case "boot":
    case "signing-in":
      return <StartingScreen />;
    case "auth":
      return <SignInPage />;
    // One branch for both kinds gives React the same elements, so going from one to the other
    // doesn't by itself mount the workbench anew.
    case "switching-company":
    case "ready":
      return (
        <ChatEnvironmentProvider>
          <Workbench />
        </ChatEnvironmentProvider>
      );
    case "offline":
      return <NetworkErrorScreen />;
    case "blocked":
      return <WorkspaceAccessBlocked reason={status.reason} />;
    case "fatal":
      return <FatalScreen reason={status.reason} />;
    default:
      return assertNever(status);
  }
}
