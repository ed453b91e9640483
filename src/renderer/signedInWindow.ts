/*
 * Collects the components of the signed-in window and registers them in two places: the region
 * components through fillRegionSlots, the others in the shell's slot store. The statically
 * imported ones load together with this module, while the code of BoardTreeNav is fetched when it
 * is first rendered. Importing the module fills nothing; that takes a call of fillSignedInSlots.
 */
import { lazy } from "react";
import { ChatProviders } from "./chat/ChatProviders.tsx";
import { ChatPanelHost } from "./chat/ui/panel/ChatPanelHost.tsx";
import { SessionHistoryPanel } from "./chat/ui/sessions/SessionHistoryPanel.tsx";
import { BrowserNotices } from "./pages/browser/BrowserNotices.tsx";
import type { SignedInSlots } from "./shell/slots/SignedInSlots.ts";
import { useShellSlots } from "./shell/slots/shellSlots.ts";
import { FeedbackPanel } from "./workbench/feedback/FeedbackPanel.tsx";
import { fillRegionSlots } from "./workbench/frame/regionSlots.ts";
import { Workbench } from "./workbench/frame/Workbench.tsx";
import { NavigationSidebar } from "./workbench/navigation/NavigationSidebar.tsx";
import { NotificationsBootstrap } from "./workbench/notifications/NotificationsBootstrap.ts";

export { HomePage } from "./pages/home/HomePage.tsx";

/**
 * React's lazy needs a module with a default export, so the named export is wrapped as one.
 */
const BoardTreeNav = lazy(async () => ({
  default: (await import("./pages/analysis/tree/BoardTreeNav.tsx")).BoardTreeNav,
}));

/** What everybody sees who is signed in. It comes in one piece: part by part, each would be fetched after the last was drawn. */
export function fillSignedInSlots(): void {
  fillRegionSlots({ NavigationSidebar, ChatPanelHost, SessionHistoryPanel, BoardTreeNav });
  const slots: SignedInSlots = { ChatProviders, Workbench, NotificationsBootstrap, FeedbackPanel, BrowserNotices };
  useShellSlots.setState(slots);
}
