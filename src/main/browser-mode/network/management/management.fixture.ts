import { vi } from "vitest";
import { startTestSession } from "../../../auth/session.fixture.ts";
import type { LogBrowserMode } from "../../../telemetry/log/BrowserConsoleLog.ts";
import { MainNetworkLog } from "../request-log/MainNetworkLog.ts";
import { createBrowserManagement } from "./createBrowserManagement.ts";

/** The calls of Ann at Acme, made with the real session to the local services. */
export async function startTestManagement() {
  const session = await startTestSession();
  const { services, auth } = session;
  const mainNetworkLog = new MainNetworkLog();
  const logBrowserMode = vi.fn<LogBrowserMode>();
  const management = createBrowserManagement({
    settings: { business: { url: services.url, configured: true } },
    getFreshAccessToken: auth.getFreshAccessToken,
    getAppContext: auth.getReadyContext,
    mainNetworkLog,
    logBrowserMode,
  });
  const openSessions = () => Object.keys(services.state().runtimeSessions);
  return { management, services, coordinator: session.coordinator, mainNetworkLog, logBrowserMode, openSessions };
}
