import type { AppContext } from "@korvane/protocol";
import type { ServiceSettings } from "@korvane/settings";
import type { LogBrowserMode } from "../../../telemetry/log/BrowserConsoleLog.ts";
import { browserManagementBaseUrl } from "../management/serviceHeaders.ts";
import { createTrafficRoutingClient } from "./createTrafficRoutingClient.ts";
import { TrafficRoutingService } from "./TrafficRoutingService.ts";

export interface TrafficRoutingParts {
  settings: Pick<ServiceSettings, "business">;
  getAppContext(): AppContext | null;
  getFreshAccessToken(): Promise<string | null>;
  logBrowserMode: LogBrowserMode;
  /** Nothing is asked for before. */
  firstWindowLoads?: Promise<void>;
}

/** The routing packs of whoever is signed in, from the browser-management service. */
export function createTrafficRouting(parts: TrafficRoutingParts): TrafficRoutingService {
  const log = parts.logBrowserMode;
  const client = createTrafficRoutingClient({
    baseUrl: browserManagementBaseUrl(parts.settings.business.url),
    async getAuth() {
      await parts.firstWindowLoads;
      // In this order: the company may change while the token is renewed.
      return { accessToken: await parts.getFreshAccessToken(), ...parts.getAppContext() };
    },
    log,
  });
  return new TrafficRoutingService(client, { log });
}
