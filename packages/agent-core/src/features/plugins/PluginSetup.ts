import type { PluginState } from "@korvane/protocol";
import type { Authorization } from "./Authorization.ts";
import type { Plugin } from "./Plugin.ts";
import type { SetupKind } from "./PluginStandings.ts";
import { isOutdated } from "./pluginCatalog.ts";

/**
 * One turn's way from a plugin's files to its authorization. It keeps nothing in memory, so it goes on after a restart.
 * A state set by a page, or a later setup, takes the plugin away from it, and then it changes nothing any more.
 */
export class PluginSetup {
  constructor(
    private readonly plugin: Plugin,
    /** The logical turn's id; outside a chat any new one. */
    private readonly turnId: string,
  ) {}

  /** Does what the stored state calls for, up to the point where the user has to authorize, if at all. */
  async begin(signal: AbortSignal): Promise<{ kind: SetupKind; version: string; needsAuthorization: boolean }> {
    const { plugin, turnId } = this;
    const before = await plugin.examine().catch(() => undefined);
    signal.throwIfAborted();
    const hasUpdate = before !== undefined && isOutdated(plugin.offer, before.version);
    const kind = this.#kind ?? kindFor(plugin.standing.state, hasUpdate);
    const setup = { kind, turnId };
    plugin.happen("setup begins", { setup, lastSetupTurnId: turnId });
    if (kind === "authorize" && before?.hasItsSkills) {
      return { kind, version: before.version, needsAuthorization: true };
    }
    const { version, isAuthorized } = await this.#step(async () => {
      plugin.writeFiles();
      return plugin.cli.health();
    });
    const needsAuthorization = kind !== "update" || !isAuthorized;
    if (needsAuthorization) plugin.happen("setup needs authorization", { setup });
    else plugin.happen("setup succeeds");
    return { kind, version, needsAuthorization };
  }

  async complete(authorization: Authorization): Promise<void> {
    const { plugin } = this;
    await this.#step(() => plugin.cli.authorize(authorization));
    await this.#step(async () => plugin.remember(authorization));
    plugin.happen("setup succeeds");
  }

  /** For an authorization that another company of the account holds: nobody is asked. */
  async adopt(authorization: Authorization): Promise<void> {
    const { plugin, turnId } = this;
    plugin.happen("setup begins", { setup: { kind: "install", turnId } });
    await this.#step(async () => plugin.writeFiles());
    await this.complete(authorization);
  }

  /** The user gave no authorization. An earlier one stays in force; without one the setup has failed. */
  decline(): void {
    this.#requireOpen();
    const { plugin } = this;
    plugin.happen("setup fails", {}, plugin.say("plugins.notAuthorized"));
  }

  /** The turn is over, and may have left its setup open. */
  abandon(requestedSkills: string[], hasCompleted: boolean): void {
    const { plugin } = this;
    const { state, setup, lastSetupTurnId } = plugin.standing;
    // A page set the state for this chat, which never began the setup. While "updating" the page has no button at all.
    // A chat that did begin one is still ending, and the state is meant for the next.
    const isNeverBegun =
      !setup &&
      lastSetupTurnId !== this.turnId &&
      (state === "installing" || state === "updating") &&
      requestedSkills.includes(plugin.offer.setupSkill);
    if (!this.#kind && !isNeverBegun) return;
    const reason = plugin.say("plugins.chatEnded");
    plugin.happen(hasCompleted ? "chat completes" : "chat is cut short", {}, reason);
  }

  get #kind(): SetupKind | undefined {
    const { setup } = this.plugin.standing;
    return setup?.turnId === this.turnId ? setup.kind : undefined;
  }

  async #step<Result>(work: () => Promise<Result>): Promise<Result> {
    this.#requireOpen();
    const result = await work().catch((error: Error) => {
      this.#requireOpen();
      this.plugin.happen("setup fails", {}, error.message);
      throw error;
    });
    this.#requireOpen();
    return result;
  }

  #requireOpen(): void {
    if (this.#kind) return;
    const { say } = this.plugin;
    throw new Error(say("plugins.setupReplaced"));
  }
}

function kindFor(state: PluginState, hasUpdate: boolean): SetupKind {
  switch (state) {
    case "not_installed":
    case "installing":
    case "install_failed":
      return "install";
    case "updating":
    case "update_failed":
      return "update";
    case "pending_auth":
      return "authorize";
    // The user named the skill in a chat: a page would have set a state first.
    case "installed":
    case "updated":
      return hasUpdate ? "update" : "authorize";
  }
}
