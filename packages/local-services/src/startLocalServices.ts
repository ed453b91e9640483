import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { createServer, type Server } from "node:http";
import { type AddressInfo, createServer as createListener, type Server as Listener } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { replaceFileSync } from "@korvane/files";
import { localServiceVariables, SERVICE_SETTINGS_FILE } from "@korvane/settings";
import { answerControlCall } from "./control/answerControlCall.ts";
import { Controls } from "./control/Controls.ts";
import { CallRecord } from "./http/CallRecord.ts";
import { createRequestListener, createSiteListener } from "./http/createRequestListener.ts";
import { Faults } from "./http/Faults.ts";
import type { ServiceRequest } from "./http/ServiceRequest.ts";
import { TlsPort } from "./http/TlsPort.ts";
import { keepPort } from "./keepPort.ts";
import { PointOfPresence } from "./marketplace/PointOfPresence.ts";
import { siteKeyDigest } from "./marketplace/siteCertificate.ts";
import { createSites, type SiteFiles } from "./pages/sites.ts";
import type { Language } from "./reader.ts";
import { appStoreService } from "./routes/appStore.ts";
import { boardService } from "./routes/boards.ts";
import { browserCheckService } from "./routes/browserChecks.ts";
import { browserKernelService, kernelVersion } from "./routes/browserKernel.ts";
import { businessService } from "./routes/business.ts";
import { creditUsageService } from "./routes/creditUsage.ts";
import { dataAssetsService } from "./routes/dataAssets.ts";
import { feedbackService } from "./routes/feedback.ts";
import { formOptionsService } from "./routes/formOptions.ts";
import { identityService } from "./routes/identity.ts";
import { mcpService } from "./routes/mcp.ts";
import { analyticsService, errorReportService, webAnalyticsService } from "./routes/measurements.ts";
import { notificationService } from "./routes/notifications.ts";
import { objectStorageService } from "./routes/objectStorage.ts";
import { releaseService } from "./routes/releases.ts";
import { createRuntimeSessionService } from "./routes/runtimeSessions.ts";
import { storeService } from "./routes/stores.ts";
import { trafficRoutingService } from "./routes/trafficRouting.ts";
import type { SeedName } from "./seed.ts";
import { pluginPackageService } from "./stores/demoPlugin.ts";
import { readStoredState, World } from "./World.ts";

export interface LocalServicesOptions extends SiteFiles {
  /** Without it, a temporary folder that `close` removes, and a state that is only in memory. */
  dir?: string;
  /**
   * The TLS port is the next one, or any if that is taken. 0, the default, means two free ports; a restart in the same
   * folder takes the same again if it can.
   */
  port?: number;
  /** Instead of a port: the descriptor of a socket that listens. */
  socket?: number;
  seed?: SeedName;
  /** In which samples are written, and pages for a browser that doesn't ask for Chinese. */
  language?: Language;
  /** A new state's clock stands still at this time. */
  now?: number | string | Date;
  allowedOrigins?: string[];
}

const APIS = [
  identityService,
  businessService,
  creditUsageService,
  feedbackService,
  appStoreService,
  dataAssetsService,
  formOptionsService,
  notificationService,
  trafficRoutingService,
  analyticsService,
  webAnalyticsService,
  errorReportService,
  objectStorageService,
  releaseService,
  mcpService,
  boardService,
  browserKernelService,
  storeService,
  browserCheckService,
  pluginPackageService,
];

export async function startLocalServices(options: LocalServicesOptions = {}): Promise<LocalServices> {
  const server = createServer();
  // Longer than any client keeps a connection, so that none is closed under a request.
  server.keepAliveTimeout = 600_000;
  const tlsListener = createListener({ pauseOnConnect: true });
  const stored = options.dir ? readStoredState(options.dir) : {};
  if (options.socket !== undefined) await once(server.listen({ fd: options.socket }), "listening");
  else await (options.port ? listen(server, options.port) : listenPreferably(server, stored.port));
  // Clients learn this port from our answers, so another program on it needn't keep anybody from signing in.
  await listenPreferably(tlsListener, options.port ? options.port + 1 : stored.tlsPort);
  return new LocalServices(server, tlsListener, options);
}

class LocalServices extends Controls {
  readonly dir: string;
  /** The origin of every API. */
  readonly url: string;
  readonly consoleUrl: string;
  /** The origin of the TLS port. */
  readonly secureUrl: string;
  /** For the header `X-Local-Token`. */
  readonly token: string;
  /** All that an application's process needs to use these services, and to sign in without a browser. */
  readonly env: Record<string, string>;
  private readonly tls: TlsPort;
  private letGoOfPort = () => {};

  constructor(
    private readonly server: Server,
    tlsListener: Listener,
    private readonly options: LocalServicesOptions,
  ) {
    const { dir = mkdtempSync(join(tmpdir(), "korvane-services-")), seed = "default", language = "en", now } = options;
    const { port } = server.address() as AddressInfo;
    const { port: tlsPort } = tlsListener.address() as AddressInfo;
    const frozenAt = now === undefined ? null : new Date(now).getTime();
    const isTemporary = options.dir === undefined;
    const world = new World(dir, { port, tlsPort, seed, frozenAt, language, isTemporary });
    const [record, faults] = [new CallRecord(), new Faults()];
    super(world, record, faults);
    this.dir = dir;
    this.url = world.origin("api");
    this.consoleUrl = world.origin("console");
    this.secureUrl = world.origin("secure");
    this.token = world.state.keys.control;
    this.env = {
      ...localServiceVariables(port, dir),
      KORVANE_OPEN_EXTERNAL: `${this.url}/__local/visit?token=${this.token}`,
    };

    const answerControl = (request: ServiceRequest) => {
      // What the application opens belongs in the record, unlike what a test asks for.
      if (request.url.pathname === "/__local/visit") record.add(request, { at: world.isoNow(), service: "visit" });
      return answerControlCall(this, this.token, request);
    };
    const services = [...APIS, createRuntimeSessionService(() => this.tls.whenReady()), ...createSites(options)];
    const allowedOrigins = options.allowedOrigins ?? [];
    const parts = { world, services, record, faults, allowedOrigins, answerControlCall: answerControl };
    const answer = createRequestListener(parts);
    server.on("request", answer);
    this.tls = new TlsPort(tlsListener, dir, answer, new PointOfPresence(world, createSiteListener(parts)));
    const announcement = JSON.stringify({ pid: process.pid, port, tlsPort, token: this.token });
    replaceFileSync(join(dir, "services.json"), announcement, { mode: 0o600 });
  }

  /** Makes the TLS port's certificates unless they exist, and gives the path of their root. */
  async rootCertificatePath(): Promise<string> {
    await this.tls.whenReady();
    return join(this.dir, "ca.pem");
  }

  /** What a client pins to trust the sites behind the point of presence: the SHA-256 of their key, in base64. */
  siteKeyHash(): string {
    return siteKeyDigest(this.dir).toString("base64");
  }

  kernelVersion(): string {
    return kernelVersion(this.dir);
  }

  /** For an application that is started without `env`, as the watchdog does. */
  writeSettings(userDataDir: string): void {
    const variables = localServiceVariables(this.world.state.port, this.dir);
    replaceFileSync(join(userDataDir, SERVICE_SETTINGS_FILE), JSON.stringify(variables, null, 2));
  }

  /** Runs the command when this process dies without closing the services. It gets their port as `KEPT_SOCKET`. */
  keepPortFor(successor: string[]): void {
    this.letGoOfPort = keepPort(this.server, successor);
  }

  async close(): Promise<void> {
    this.letGoOfPort();
    rmSync(join(this.dir, "services.json"), { force: true });
    const closed = new Promise((resolve) => this.server.close(resolve));
    this.server.closeAllConnections();
    await Promise.all([closed, this.tls.close()]);
    if (!this.options.dir) rmSync(this.dir, { recursive: true, force: true });
  }
}

export type { LocalServices };

const listenPreferably = (server: Listener, port = 0) => listen(server, port).catch(() => listen(server, 0));

async function listen(server: Listener, port: number): Promise<void> {
  await once(server.listen(port, "127.0.0.1"), "listening");
}
