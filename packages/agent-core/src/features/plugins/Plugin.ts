/*
 * Keeps a plugin's folder, its stored standing, its skills' switch and the pages' view in step.
 * The state moves through `happen`, which looks up a row in the transition table, stores the
 * outcome, then removes files if the row says so, and last posts the news. `change` writes the
 * other fields without news. Both go through `#store`, which also sets whether the skills are on.
 * The standing is read from the database each time and not kept here, so what counts is the stored
 * row and not the instance.
 */
import { rmSync } from "node:fs";
import { join } from "node:path";
import { replaceFileSync } from "@korvane/files";
import { type AgentUiLocale, checked, type PluginState, SupervisorPluginEventMessage } from "@korvane/protocol";
import { isSubset } from "es-toolkit";
import { type Wording, wordingFor } from "../../ground/model/wording.ts";
import type { FeatureServices } from "../FeatureServices.ts";
import { skillDocument } from "../skills/skillDocument.ts";
import { sourceOfPlugin } from "../skills/skillSources.ts";
import { AccountProfiles } from "./AccountProfiles.ts";
import type { Authorization } from "./Authorization.ts";
import { PluginCli } from "./PluginCli.ts";
import { PluginStandings, type Standing } from "./PluginStandings.ts";
import { type CatalogPlugin, worded } from "./pluginCatalog.ts";
import { type Cause, type PluginNews, transitionFor } from "./pluginTransitions.ts";

/**
 * "pending_auth" is not among them, so a plugin that still waits for its authorization has its
 * skills off even when `enabled` is true.
 */
const INSTALLED_STATES: PluginState[] = ["installed", "updated", "updating", "update_failed"];

/**
 * What a transition's `also` writes. The values of "remove" are the fallbacks of a plugin that was
 * never installed; `lastSetupTurnId` is left as it was.
 */
const CHANGES_TO = {
  enable: { enabled: true },
  remove: { enabled: false, installedAt: 0, authorizedUntil: null },
};

/** One plugin in one company: its folder, its stored state, and the events by which the pages follow that state. */
export class Plugin {
  readonly cli: PluginCli;
  readonly accountProfiles: AccountProfiles;
  readonly #folder: string;
  readonly #standings: PluginStandings;

  constructor(
    readonly offer: CatalogPlugin,
    private readonly services: FeatureServices,
  ) {
    const { store, surroundings, context } = services;
    this.#folder = join(store.folder.path, "plugins", offer.name);
    this.#standings = new PluginStandings(store.sql);
    this.cli = new PluginCli(this.#folder, services);
    this.accountProfiles = new AccountProfiles(surroundings.settings.home, context, offer.name);
  }

  /**
   * Each access is a fresh read. Keep the result in a local variable to compare before and after,
   * as `syncProfile` does.
   */
  get standing(): Standing {
    return this.#standings.of(this.offer.name);
  }

  /** Also during an update and after a failed one: the plugin stays usable. */
  get isInstalled(): boolean {
    return INSTALLED_STATES.includes(this.standing.state);
  }

  /**
   * Goes by the stored date and doesn't ask the script. Null counts as 0, and the end itself is
   * already too late: with `authorizedUntil` 5000 it is true at 4999 and false at 5000.
   */
  get isAuthorized(): boolean {
    return (this.standing.authorizedUntil ?? 0) > this.services.surroundings.now();
  }

  get locale(): AgentUiLocale {
    return this.services.store.preferences.read().uiLocale;
  }

  get say(): Wording {
    return wordingFor(this.locale);
  }

  get displayName(): string {
    return worded(this.locale, this.offer.displayName);
  }

  /** Those on the shelf, switched on or off. */
  get skillNames(): string[] {
    return this.services.skills.list(sourceOfPlugin(this.offer.name)).map(({ name }) => name);
  }

  /** The script's own report, and whether the skills that it names are there. */
  async examine() {
    // Rejects if the script gives no answer. `isSubset` takes the larger set first: with a, b and
    // c on the shelf and a and b in the report the result is true, but with only a on the shelf it
    // is false.
    const { skills, ...report } = await this.cli.health();
    return { ...report, hasItsSkills: isSubset(this.skillNames, skills) };
  }

  /** Whatever isn't its state: that only `happen` moves on. */
  change(changes: Partial<Omit<Standing, "state" | "setup">>): void {
    this.#store(changes);
  }

  /** Moves the state on as `pluginTransitions.ts` has it. That ends the setup, unless the changes name one. */
  happen(cause: Cause, changes: Partial<Standing> = {}, reason?: string): void {
    // The changes are merged before the lookup, so they help choose the row: "setup begins" with a
    // setup of kind "update" finds the row that leads to "updating".
    const standing = { ...this.standing, ...changes };
    const transition = transitionFor(cause, standing, this.isAuthorized);
    // Without a row the changes are dropped too, and nothing is stored or posted.
    if (!transition) return;
    const { next: state = standing.state, also, news = [] } = transition;
    // The order of the spreads matters. A setup in `changes` overrides the null, the row's state
    // overrides one in `changes`, and `also` has the last word. "setup succeeds" for an update
    // thus stores setup null, state "updated" and enabled true.
    this.#store({ setup: null, ...changes, state, ...(also && CHANGES_TO[also]) });
    // Only after the state is stored, so files that can't be deleted don't keep the plugin
    // installed. The news comes last, when a page that asks again already finds the new state.
    if (also === "remove") this.#removeFiles();
    for (const type of news) this.#tell(type, state, reason);
  }

  /** Puts this release's files in place. The manifest goes last: until then the script reports the old version. */
  writeFiles(): void {
    const { offer, locale } = this;
    this.cli.install();
    // The texts are fixed in the language of this moment; another choice of language shows in them
    // only when the files are written again.
    const skills = offer.skills.map(({ name, description, instructions }) => ({
      name,
      content: skillDocument(name, worded(locale, description), instructions.join("\n\n")),
    }));
    this.services.skills.putPluginSkills(offer.name, skills);
    const manifest = { version: offer.version, skills: skills.map(({ name }) => name) };
    replaceFileSync(join(this.#folder, "plugin.json"), JSON.stringify(manifest));
    // Set by an update as well, so it is the time of the latest writing, not of the first.
    this.change({ installedAt: this.services.surroundings.now() });
  }

  /** Call it with what the script holds. */
  remember(authorization: Authorization): void {
    // If sharing throws, `authorizedUntil` keeps its old value.
    this.accountProfiles.share(authorization);
    this.change({ authorizedUntil: authorization.expiresAt });
  }

  #store(changes: Partial<Standing>): void {
    const { store, skills } = this.services;
    // In one transaction, so that the stored standing and the skills' switch can't disagree.
    store.atomically(() => {
      this.#standings.change(this.offer.name, changes);
      // Reads the standing that was just written, so the new state decides: enabled in
      // "update_failed" leaves the skills on, enabled in "pending_auth" turns them off.
      skills.setPluginEnabled(this.offer.name, this.standing.enabled && this.isInstalled);
    });
  }

  #removeFiles(): void {
    // A failure is only logged, because the state is already stored and the news must still go
    // out. It skips the steps after it.
    try {
      this.accountProfiles.withdraw();
      this.services.skills.removePluginSkills(this.offer.name);
      rmSync(this.#folder, { recursive: true, force: true, maxRetries: 3 });
    } catch (error) {
      this.services.log.failure("a removed plugin's files were left behind", error);
    }
  }

  #tell(news: PluginNews, state: PluginState, reason: string | undefined): void {
    const { main, log, runtimeInstanceId, surroundings } = this.services;
    const { name } = this.offer;
    // A reason goes only with a failure: for a failed update "update_failed" carries it and the
    // "state_changed" that follows doesn't.
    const event = {
      type: `plugin.${news}`,
      name,
      state,
      timestamp: surroundings.timestamp(),
      ...(news.endsWith("_failed") && { reason }),
      ...((news === "installed" || news === "updated") && { id: name, skillNames: this.skillNames }),
    };
    log.info("plugin event", { plugin: name, type: event.type, state });
    const message = { event: "supervisor.plugin-event", payload: { event, runtimeInstanceId } };
    main.post(checked(SupervisorPluginEventMessage, message));
  }
}
