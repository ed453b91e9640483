import { once } from "es-toolkit";
import { isTrafficMonitorWindow } from "./shell/isTrafficMonitorWindow.ts";
import { useShellSlots } from "./shell/slots/shellSlots.ts";
import { onDidChangeAppState } from "./shell/state/useAppStateStore.ts";

const SIGNED_IN_KEY = "korvane.signed-in";

/**
 * For the page's entry. Fetches the signed-in window's code when somebody is signed in, and where somebody was at the
 * last start, before the main process has said so. Until then the starting screen stays. This is not `lazy`, with which
 * React would hold the window back for 300 ms.
 */
export function loadSignedInWindow(): void {
  const load = once(fetchWindow);
  if (localStorage.getItem(SIGNED_IN_KEY) && !isTrafficMonitorWindow()) void load();
  onDidChangeAppState(
    ({ bootstrap, session }) => (bootstrap.bridgeReady ? session.authenticated : undefined),
    (isSignedIn) => {
      if (isSignedIn) void load();
      if (isSignedIn) localStorage.setItem(SIGNED_IN_KEY, "1");
      else if (isSignedIn === false) localStorage.removeItem(SIGNED_IN_KEY);
    },
  );
}

async function fetchWindow(): Promise<void> {
  try {
    const { fillSignedInSlots } = await import("./signedInWindow.ts");
    fillSignedInSlots();
  } catch (error) {
    // Told where it would have been drawn, with a button that loads the page anew.
    useShellSlots.setState({
      Workbench() {
        throw error;
      },
    });
  }
}
