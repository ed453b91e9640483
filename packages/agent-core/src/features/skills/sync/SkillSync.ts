/*
 * Queues sync jobs and runs them one after another, turning each source's offer into installed,
 * updated or removed skills. A job first gathers offers from the built-in list and the application
 * directory, then plans all of them, and carries the plans out source by source. The queue, the
 * last errors and the access state live in memory, while successes and held skills come from the
 * skill table. Statuses are worked out from these on request. A failed source keeps its skills,
 * and only a withdrawn one is dropped from the table.
 */
import { setImmediate } from "node:timers/promises";
import { BUILT_IN_SOURCE, type EnterpriseSkillAccessResponse, type SkillSyncStatus } from "@korvane/protocol";
import { difference, uniq } from "es-toolkit";
import type { FeatureServices } from "../../FeatureServices.ts";
import type { SyncedSkill } from "../SkillTable.ts";
import { isApplicationSource } from "../skillSources.ts";
import { ApplicationDirectory, type ListedApplication } from "./ApplicationDirectory.ts";
import type { OfferedSkill, SkillOffer } from "./SkillOffer.ts";
import { endingWith, messageOf, SyncRun } from "./SyncRun.ts";

const ACCESS_RETRY_MS = 30_000;

/** Without a source: all of them. */
export interface SyncTarget {
  source?: string;
  /**
   * Narrows the plan to one skill of the source; left out, all its skills are meant.
   */
  skillCode?: string;
}

interface Job extends SyncTarget {
  /** Those that it has yet to finish. */
  sources: Set<string>;
  cancel: AbortController;
}

/** Keeps the built-in skills and those of the member's applications up to date, one run at a time. */
export class SkillSync {
  readonly #directory: ApplicationDirectory;
  /** The first is running. */
  readonly #jobs: Job[] = [];
  /**
   * The last failure of each source, held in memory only. It outranks a stored success in the
   * statuses, and its keys count as known sources, so an application that never synced can still
   * show as failed.
   */
  readonly #errors = new Map<string, string>();
  /**
   * Stays "refreshing" until a full run has ended; a run for a single source leaves it alone.
   */
  #access: EnterpriseSkillAccessResponse = { state: "refreshing", sources: [] };

  constructor(
    private readonly services: FeatureServices,
    private readonly builtInSkills: () => OfferedSkill[],
  ) {
    this.#directory = new ApplicationDirectory(services.cloud, services.surroundings.settings.gatewayOrigin);
  }

  /** The sources that are "syncing" from now on. A running sync doesn't count: what it has read may be old. */
  start({ source, skillCode }: SyncTarget = {}): string[] {
    if (source !== undefined && source !== BUILT_IN_SOURCE && !isApplicationSource(source)) return [];
    const sources = source === undefined ? this.#knownSources() : [source];
    // The job at the front is skipped because it is running. A waiting one with the same target
    // hasn't read anything yet, so it covers this request too.
    const isWaiting = this.#jobs.slice(1).some((job) => job.source === source && job.skillCode === skillCode);
    if (isWaiting) return sources;
    this.#jobs.push({ source, skillCode, sources: new Set(sources), cancel: new AbortController() });
    // Only the job that finds the queue empty starts the worker; any later one is picked up by the
    // loop already going.
    if (this.#jobs.length === 1) this.#work().catch(this.services.surroundings.reportDefect);
    return sources;
  }

  /** A new release's built-in skills get a run of their own, so that their old copies don't wait for the App Store. */
  async startFirst(): Promise<void> {
    const { life, skills } = this.services;
    // The token that sets this going is answered before any file is read.
    await setImmediate();
    const builtIn = await this.#offerOf(BUILT_IN_SOURCE, life);
    if (life.aborted) return;
    const copies = skills.table.synced().filter(({ source }) => source === BUILT_IN_SOURCE);
    const shipped = builtIn.state === "open" ? builtIn.skills : [];
    // Only a held copy with another digest counts. A shipped skill that isn't held yet waits for
    // the full run.
    const isOld = (copy: SyncedSkill) =>
      shipped.some(({ code, sha256 }) => code === copy.code && sha256 !== copy.sha256);
    if (copies.some(isOld)) this.start({ source: BUILT_IN_SOURCE });
    this.start();
  }

  /** The sources that were syncing. What is installed already stays. */
  cancel(): string[] {
    const sources = this.#syncingSources();
    // The running job stays at the front, because the worker removes it itself when it ends;
    // taking it out here would make that step drop the next job instead.
    this.#jobs.splice(1);
    // Emptied at once, so the statuses stop saying "syncing" without waiting for the run to wind
    // down.
    this.#jobs[0]?.sources.clear();
    this.#jobs[0]?.cancel.abort(new Error("The sync was cancelled"));
    return sources;
  }

  statuses(): SkillSyncStatus[] {
    const syncing = this.#syncingSources();
    const successes = this.services.skills.table.lastSuccesses();
    return uniq([...this.#knownSources(), ...syncing]).map((source) => {
      const error = this.#errors.get(source);
      const lastSuccessAt = successes.find((success) => success.source === source)?.at;
      const known = { source, ...(lastSuccessAt !== undefined && { lastSuccessAt }) };
      // Syncing comes before failed, and failed before success. A source with an old success and a
      // new error thus shows as failed, still with the time of that success.
      if (syncing.includes(source)) return { ...known, state: "syncing" };
      if (error !== undefined) return { ...known, state: "failed", error };
      return { ...known, state: lastSuccessAt === undefined ? "idle" : "success" };
    });
  }

  /** The pages keep asking until it is "ready", so the question itself brings the next try. */
  access(): EnterpriseSkillAccessResponse {
    const access = this.#access;
    const isDue = access.state === "unavailable" && access.retryAt <= this.services.surroundings.now();
    // The empty queue is required, so repeated questions don't pile up runs. The answer stays
    // "unavailable" until the new run has ended.
    if (isDue && this.#jobs.length === 0) this.start();
    return access;
  }

  async #work(): Promise<void> {
    // A job stays in the queue while it runs, which keeps its sources in the statuses and stops a
    // second worker from starting.
    for (let job = this.#jobs[0]; job && !this.services.life.aborted; job = this.#jobs[0]) {
      await this.#run(job);
      this.#jobs.shift();
    }
  }

  async #run(job: Job): Promise<void> {
    const { life, log, surroundings } = this.services;
    const signal = AbortSignal.any([life, job.cancel.signal]);
    const run = new SyncRun(this.services, signal);
    run.announce({ type: "skill.sync.started" });
    let authorized: string[] | undefined;
    let error: string | undefined;
    try {
      const found = await this.#findOffers(job, signal);
      // A cancel during the search can come back as unknown offers and not as an exception, so it
      // is checked again before anything is applied.
      signal.throwIfAborted();
      // Set before the offers are applied: a skill that fails later doesn't take away what the
      // list has told.
      authorized = found.authorized;
      const firstError = await this.#apply(found.offers, job, run);
      error = firstError ?? found.error;
    } catch (cause) {
      error = messageOf(signal.aborted ? signal.reason : cause);
      // A cancel leaves the errors as they were. Any other failure marks the sources this job
      // hasn't finished.
      if (!signal.aborted) for (const source of job.sources) this.#errors.set(source, error);
    }
    if (life.aborted) return;
    // Done before the completed event, so whoever asks for statuses on hearing it doesn't find
    // this job still syncing.
    job.sources.clear();
    // Only a full run gets past both conditions or into the second. Without a list it makes access
    // unavailable for 30 seconds, unless it was aborted while access was ready, in which case that
    // answer stays.
    if (authorized) this.#access = { state: "ready", sources: authorized, refreshedAt: surroundings.now() };
    else if (job.source === undefined && !(signal.aborted && this.#access.state === "ready")) {
      this.#access = { state: "unavailable", sources: [], retryAt: surroundings.now() + ACCESS_RETRY_MS };
    }
    log.info("skill sync ended", { source: job.source, failed: error !== undefined });
    run.announce({ type: "skill.sync.completed", ...endingWith(error) });
  }

  async #findOffers(job: Job, signal: AbortSignal) {
    if (job.source !== undefined) return { offers: [await this.#offerOf(job.source, signal)] };
    const known = this.#knownSources().filter(isApplicationSource);
    // Failures of the built-in list are turned into an unknown offer, so they don't keep the
    // applications from being asked.
    const builtIn = await this.#offerOf(BUILT_IN_SOURCE, signal);
    try {
      const applications = await this.#directory.authorized(signal);
      signal.throwIfAborted();
      const authorized = applications.map(({ appCode }) => appCode);
      // Applications seen for the first time join the job here. A first run starts with the
      // built-in source alone and shows VC as syncing once the list names it.
      for (const source of authorized) job.sources.add(source);
      const offers = await Promise.all(applications.map((application) => this.#offerOfListed(application, signal)));
      // With VC and ADS known and only VC on the list, ADS is withdrawn and loses its skills.
      const withdrawn = difference(known, authorized).map((source): SkillOffer => ({ source, state: "withdrawn" }));
      return { authorized, offers: [builtIn, ...offers, ...withdrawn] };
    } catch (cause) {
      const error = messageOf(cause);
      // Without a list no application counts as withdrawn. The error is also returned by itself,
      // since with no known application there would be no offer to carry it.
      return { error, offers: [builtIn, ...known.map((source): SkillOffer => ({ source, state: "unknown", error }))] };
    }
  }

  /** Most applications bring no skill and need no request. Skills that we hold go only on the word of the detail. */
  async #offerOfListed({ appCode: source, skillCount }: ListedApplication, signal: AbortSignal): Promise<SkillOffer> {
    // A missing count isn't zero, so that application is asked. So is one with a count of zero
    // whose skills we still hold.
    const isEmpty = skillCount === 0 && !this.services.skills.table.synced().some((held) => held.source === source);
    return isEmpty ? { source, state: "open", skills: [] } : this.#offerOf(source, signal);
  }

  async #offerOf(source: string, signal: AbortSignal): Promise<SkillOffer> {
    try {
      if (source === BUILT_IN_SOURCE) return { source, state: "open", skills: this.builtInSkills() };
      return await this.#directory.offerOf(source, signal);
    } catch (cause) {
      return { source, state: "unknown", error: messageOf(cause) };
    }
  }

  /** A source of which nothing is known keeps its skills. Resolves with the first failure. */
  async #apply(offers: SkillOffer[], job: Job, run: SyncRun): Promise<string | undefined> {
    // All plans are made before the first is carried out, so that they can be announced together.
    // A withdrawn source gets a plan with no skills, which removes what it has, and an unknown one
    // gets none.
    const steps = offers.map((offer) => {
      if (offer.state === "open") return { offer, plan: run.plan(offer.source, offer.skills, job.skillCode) };
      return { offer, plan: offer.state === "withdrawn" ? run.plan(offer.source, []) : undefined };
    });
    run.announcePlans(steps.flatMap(({ plan }) => plan ?? []));
    let firstError: string | undefined;
    for (const { offer, plan } of steps) {
      // A failure while carrying out comes first; the offer's own problem is looked at only when
      // there was none.
      const error = (plan && (await run.carryOut(plan))) ?? problemOf(offer, job);
      // Checked before the table and the errors are touched, so nothing is recorded for a context
      // that has ended in the meantime.
      this.services.life.throwIfAborted();
      this.#finish(offer, job, error);
      firstError ??= error;
    }
    return firstError;
  }

  #finish(offer: SkillOffer, job: Job, error: string | undefined): void {
    const { skills, surroundings } = this.services;
    const { source } = offer;
    job.sources.delete(source);
    // The source's record goes too, not just its skills, so it no longer turns up among the known
    // sources unless an error keeps it there.
    if (offer.state === "withdrawn") skills.table.removeSource(source);
    if (error !== undefined) this.#errors.set(source, error);
    else if (offer.state !== "open") this.#errors.delete(source);
    // One skill's success says nothing of the others.
    else if (skills.table.holdsAll(source, offer.skills)) {
      this.#errors.delete(source);
      skills.table.saveSuccess(source, surroundings.now());
    }
  }

  #knownSources(): string[] {
    const { table } = this.services.skills;
    const stored = [...table.lastSuccesses(), ...table.synced()].map(({ source }) => source);
    // The built-in source is known even before its first sync, and it comes first.
    return uniq([BUILT_IN_SOURCE, ...stored, ...this.#errors.keys()]);
  }

  #syncingSources(): string[] {
    return uniq(this.#jobs.flatMap(({ sources }) => [...sources]));
  }
}

/** Why the source can't give what was asked for. */
function problemOf(offer: SkillOffer, { source, skillCode }: SyncTarget): string | undefined {
  if (offer.state === "unknown") return offer.error;
  // In a full run a withdrawal is a normal outcome and gives no error. Someone who asked for that
  // very application gets told why nothing came.
  if (offer.state === "withdrawn") return source && `You are not authorized to use the application ${source}`;
  const isOffered = skillCode === undefined || offer.skills.some(({ code }) => code === skillCode);
  return isOffered ? undefined : `${source} has no skill "${skillCode}"`;
}
