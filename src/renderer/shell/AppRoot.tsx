import { QueryClientProvider } from "@tanstack/react-query";
import { Suspense, useEffect } from "react";
import { keepCursorInText } from "../ui-kit/cursorInText.ts";
import { AppErrorBoundary } from "./errors/AppErrorBoundary.tsx";
import { isTrafficMonitorWindow } from "./isTrafficMonitorWindow.ts";
import { followSelection } from "./longTexts.ts";
import { queryClient } from "./operations/queryClient.ts";
import { AppRuntime } from "./runtime/AppRuntime.tsx";
import { useShellSlots } from "./slots/shellSlots.ts";
import { StartupGate } from "./startup/StartupGate.tsx";

export function AppRoot() {
  useEffect(followSelection, []);
  useEffect(keepCursorInText, []);
  const { TrafficMonitorWindow, UpdateUiRoot } = useShellSlots();
  if (isTrafficMonitorWindow()) {
    return (
      <Suspense>
        <TrafficMonitorWindow />
      </Suspense>
    );
  }
  return (
    <AppErrorBoundary>
      <QueryClientProvider client={queryClient}>
        <StartupGate />
        <AppRuntime />
        <Suspense>
          <UpdateUiRoot />
        </Suspense>
      </QueryClientProvider>
    </AppErrorBoundary>
  );
}
