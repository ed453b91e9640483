/*
 * Builds the telemetry service and opens it to the renderer over IPC. track sends at once when the
 * known names fit the ready context or when nobody is signed in; otherwise it asks the session for
 * a refresh and sends once that settles, whether it worked or not. The events share one sink,
 * while each gets its own client, whose context is worked out at the time of sending.
 */
import { type AppContext, isSameContext } from "@korvane/protocol";
import type { ServiceSettings } from "@korvane/settings";
import type { Logger } from "#shared/logging/Logger.ts";
import { APP_VERSION } from "#shared/release.ts";
import type { IpcRegistry } from "../../app/IpcRegistry.ts";
import type { Device } from "../createDevice.ts";
import { createAnalyticsSink } from "./createAnalyticsSink.ts";
import { createTelemetryClient, type TelemetryContext, type TelemetryService } from "./createTelemetryClient.ts";

export type { TelemetryService };

/**
 * The inherited ids say whom the names belong to, so they can be compared with the ready context.
 */
export interface TelemetryIdentity extends AppContext {
  displayName: string;
  companyName: string;
  orgUnitId: string;
  orgUnitName: string;
}

/** What analytics needs of the signed-in session. */
export interface TelemetrySession {
  getReadyContext(): AppContext | null;
  /**
   * May still describe the account or company from before a switch.
   */
  getTelemetryIdentity(): TelemetryIdentity | null;
  /**
   * Just the settling matters to track; the resolved value is ignored.
   */
  refreshTelemetryIdentity(): Promise<unknown>;
}

export interface TelemetryServiceOptions {
  auth: TelemetrySession;
  analytics: ServiceSettings["analytics"];
  platform: string;
  device: Pick<Device, "computeDeviceId">;
  log: Logger;
  fetch?: typeof fetch;
  now?: () => number;
}

/** The telemetry client, with each event waiting until the names of the user and the company are known. */
export function createTelemetryService(options: TelemetryServiceOptions): TelemetryService {
  const { auth, device } = options;
  const clientOptions = {
    clientPlatform: options.platform,
    // Called while an event is put together, so building the service doesn't wait for the hardware
    // lookup.
    deviceId: () => device.computeDeviceId(),
    sink: createAnalyticsSink(options.analytics, options.fetch),
    logger: options.log,
    now: options.now,
  };
  return {
    track(source, request) {
      // Taken before any wait, as the fallback for an event whose user is gone when it is sent.
      const context = auth.getReadyContext();
      // The user may sign out during the wait, as they always do after "logout_succeeded".
      const getContext = () => telemetryContextOf(auth.getReadyContext() ?? context, auth.getTelemetryIdentity());
      // getContext belongs to this one call, which is why the client is made per event.
      const send = () => createTelemetryClient({ ...clientOptions, getContext }).track(source, request);
      // Without a context a refresh would serve nothing; the client then checks the request and
      // logs the drop.
      if (!context || isSameContext(context, auth.getTelemetryIdentity())) send();
      else auth.refreshTelemetryIdentity().then(send, send);
    },
  };
}

export function registerTelemetryIpc(registry: IpcRegistry, telemetry: TelemetryService): void {
  // The source is set here, so a page can't pass its events off as those of main or the agent.
  registry.handle("telemetry:track", (_sender, request) => telemetry.track("renderer", request));
}

/**
 * Names that belong to another account or company are left out, not mixed in: a context of c2 with
 * an identity of c1 gives user properties of app_version alone.
 */
function telemetryContextOf(context: AppContext | null, identity: TelemetryIdentity | null): TelemetryContext | null {
  if (!context) return null;
  const names = identity &&
    isSameContext(context, identity) && {
      display_name: identity.displayName,
      company_name: identity.companyName,
      org_unit_id: identity.orgUnitId,
      org_unit_name: identity.orgUnitName,
    };
  return {
    userId: context.accountId,
    companyId: context.companyId,
    userProperties: { ...names, app_version: APP_VERSION },
  };
}
