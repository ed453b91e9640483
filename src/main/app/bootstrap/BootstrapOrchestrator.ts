import { deepLinkForLog, findDeepLink } from "@korvane/protocol";
import type { FailureReporter } from "#shared/failures/FailureReporter.ts";
import type { Logger } from "#shared/logging/Logger.ts";
import { DEEP_LINK_SCHEME } from "#shared/release.ts";
import { PhaseGate } from "./PhaseGate.ts";

/** Each phase gets what the earlier ones built, and adds its own services. */
export interface BootstrapPhases<Infrastructure, Auth, Agent, Windows> {
  infrastructure(): Promise<Infrastructure>;
  /** Installed before `run` when the user takes over the earlier product's data. Its failure stops nothing. */
  migration?(services: Infrastructure): Promise<void>;
  auth(services: Infrastructure): Promise<Auth>;
  agent(services: Infrastructure & Auth): Promise<Agent>;
  window(services: Infrastructure & Auth & Agent): Promise<Windows>;
  /** Not awaited. Its failure stops nothing. */
  deferred(services: Infrastructure & Auth & Agent & Windows): Promise<void>;
}

export interface BootstrapOptions<LinkServices> {
  log: Logger;
  reporter: FailureReporter;
  flushReports(): Promise<unknown>;
  /** Once true, no further phase begins: nothing would close what it opens. */
  isQuitting(): boolean;
  /** Hands a link to the session, which passes on to the page what isn't its own. */
  deliverDeepLink(url: string, services: LinkServices): unknown;
  /** Answers whether it took over, so that no dialog is needed. */
  onStartupFailure(failure: unknown): boolean | Promise<boolean>;
  showStartupFailure(failure: unknown): Promise<void>;
}

interface HasMainWindow {
  windowManager: { ensureMain(): { focus(): void } };
}

type PhaseName = keyof BootstrapPhases<object, object, object, object>;

/** Runs the start-up phases in order. What arrives early (a link, a second launch, a request) waits at their gates. */
export class BootstrapOrchestrator<
  Infrastructure extends object,
  Auth extends object,
  Agent extends object,
  Windows extends HasMainWindow,
> {
  /** What the finished phases have built. */
  readonly currentServices: Partial<Infrastructure & Auth & Agent & Windows> = {};

  private runningPhase: PhaseName = "infrastructure";
  private readonly gates = {
    infrastructure: new PhaseGate<Infrastructure>(),
    auth: new PhaseGate<Auth>(),
    agent: new PhaseGate<Agent>(),
    window: new PhaseGate<Windows>(),
    ready: new PhaseGate<void>(),
  };

  readonly whenInfrastructureReady = this.gates.infrastructure.wait();
  readonly whenAuthReady = this.gates.auth.wait();
  /** The agent's process has been started; it may not be ready yet. */
  readonly whenAgentReady = this.gates.agent.wait();
  readonly whenWindowReady = this.gates.window.wait();
  readonly whenReady = this.gates.ready.wait();

  constructor(
    readonly phases: BootstrapPhases<Infrastructure, Auth, Agent, Windows>,
    private readonly options: BootstrapOptions<Auth & Windows>,
  ) {}

  /** Resolves when the window phase is done or the failure has been dealt with. Never rejects. */
  async run(): Promise<void> {
    const { phases, gates } = this;
    try {
      const infrastructure = await this.build("infrastructure", () => phases.infrastructure());
      await this.migrate(infrastructure);
      gates.infrastructure.open(infrastructure);

      const auth = await this.build("auth", () => phases.auth(infrastructure));
      gates.auth.open(auth);

      const agent = await this.build("agent", () => phases.agent({ ...infrastructure, ...auth }));
      gates.agent.open(agent);

      const windows = await this.build("window", () => phases.window({ ...infrastructure, ...auth, ...agent }));
      gates.window.open(windows);
      gates.ready.open();

      void this.runDeferred({ ...infrastructure, ...auth, ...agent, ...windows });
    } catch (failure) {
      // A phase whose services the shutdown has closed under it hasn't failed.
      if (this.options.isQuitting()) this.failGates(failure);
      else await this.fail(failure, this.runningPhase);
    }
  }

  /** The window phase doesn't wait for its window. One that then can't open is a failed start all the same. */
  async failWindow(failure: unknown): Promise<void> {
    if (!this.options.isQuitting()) await this.fail(failure, "window");
  }

  async routeDeepLink(url: string): Promise<void> {
    try {
      const [auth, windows] = await Promise.all([this.whenAuthReady, this.whenWindowReady]);
      await this.options.deliverDeepLink(url, { ...auth, ...windows });
    } catch (error) {
      this.options.log.warn("[bootstrap] deep link dropped (auth failed):", deepLinkForLog(url), error);
    }
  }

  async handleActivate(): Promise<void> {
    try {
      (await this.whenWindowReady).windowManager.ensureMain();
    } catch (error) {
      this.options.log.warn("[bootstrap] activate failed:", error);
    }
  }

  async handleSecondInstance(argv: readonly string[]): Promise<void> {
    const link = findDeepLink(argv, DEEP_LINK_SCHEME);
    if (link) return this.routeDeepLink(link);
    try {
      (await this.whenWindowReady).windowManager.ensureMain().focus();
    } catch (error) {
      this.options.log.warn("[bootstrap] second-instance focus failed:", error);
    }
  }

  private async build<Services extends object>(phase: PhaseName, run: () => Promise<Services>): Promise<Services> {
    const services = await this.step(phase, run);
    Object.assign(this.currentServices, services);
    return services;
  }

  private async step<Result>(stage: PhaseName, run: () => Promise<Result>): Promise<Result> {
    if (this.options.isQuitting()) throw new Error("The application is quitting");
    const startedAt = performance.now();
    this.runningPhase = stage;
    this.options.reporter.stage({ ...STARTUP, stage, code: "STARTED" });
    const result = await run();
    const durationMs = Math.round(performance.now() - startedAt);
    this.options.reporter.stage({ ...STARTUP, stage, code: "COMPLETED", context: { durationMs } });
    return result;
  }

  private async migrate(infrastructure: Infrastructure): Promise<void> {
    const { migration } = this.phases;
    if (!migration) return;
    try {
      await this.step("migration", () => migration(infrastructure));
    } catch (error) {
      this.report(error, "migration", "MIGRATION_FALLBACK");
      this.options.log.error("[bootstrap] migration skipped; starting with an empty profile:", error);
    }
  }

  private async runDeferred(services: Infrastructure & Auth & Agent & Windows): Promise<void> {
    if (this.options.isQuitting()) return;
    try {
      await this.step("deferred", () => this.phases.deferred(services));
    } catch (error) {
      this.report(error, "deferred", "DEFERRED_STARTUP_FAILED");
      this.options.log.error("[bootstrap] deferred phase error:", error);
    }
  }

  private async fail(failure: unknown, phase: PhaseName): Promise<void> {
    this.report(failure, phase, "STARTUP_FAILED");
    // A report that can't leave must not keep the failure from the user.
    await Promise.allSettled([this.options.flushReports()]);
    this.failGates(failure);
    if (await this.tryRecovery(failure)) return;
    this.options.log.error("[bootstrap] startup failed:", failure);
    await this.options.showStartupFailure(failure);
  }

  private failGates(failure: unknown): void {
    for (const gate of Object.values(this.gates)) gate.fail(failure);
  }

  private async tryRecovery(failure: unknown): Promise<boolean> {
    try {
      return (await this.options.onStartupFailure(failure)) === true;
    } catch (error) {
      this.report(error, "recovery", "STARTUP_RECOVERY_FAILED");
      this.options.log.error("[bootstrap] startup recovery failed:", error);
      return false;
    }
  }

  private report(error: unknown, stage: string, code: string): void {
    this.options.reporter.report(error, { ...STARTUP, stage, code });
  }
}

const STARTUP = { component: "desktop", operation: "startup" };
