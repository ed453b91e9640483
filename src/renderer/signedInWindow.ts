import { ChatProviders } from "./chat/ChatProviders.tsx";
import { ChatPanelHost } from "./chat/ui/panel/ChatPanelHost.tsx";
import { SessionHistoryPanel } from "./chat/ui/sessions/SessionHistoryPanel.tsx";
import { BrowserNotices } from "./pages/browser/BrowserNotices.tsx";
import { fillShellSlots } from "./shell/slots/shellSlots.ts";
import { FeedbackPanel } from "./workbench/feedback/FeedbackPanel.tsx";
import { fillRegionSlots } from "./workbench/frame/regionSlots.ts";
import { Workbench } from "./workbench/frame/Workbench.tsx";
import { NavigationSidebar } from "./workbench/navigation/NavigationSidebar.tsx";
import { NotificationsBootstrap } from "./workbench/notifications/NotificationsBootstrap.ts";

export { HomePage } from "./pages/home/HomePage.tsx";

/** What everybody sees who is signed in. It comes in one piece: part by part, each would be fetched after the last was drawn. */
export function fillSignedInSlots(): void {
  fillRegionSlots({ NavigationSidebar, ChatPanelHost, SessionHistoryPanel });
  fillShellSlots({ ChatProviders, Workbench, NotificationsBootstrap, FeedbackPanel, BrowserNotices });
}
