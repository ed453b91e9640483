import { existsSync } from "node:fs";
import { join } from "node:path";
import type { SkillSyncEvent } from "@korvane/protocol";
import type { FeatureServices } from "../../FeatureServices.ts";
import { SKILL_DOCUMENT } from "../skillDocument.ts";
import type { OfferedSkill } from "./SkillOffer.ts";

/** Long enough to follow the progress. It also lets requests in between, a cancel among them. */
const SKILL_PAUSE_MS = 500;

type EventBody<Event = SkillSyncEvent> = Event extends unknown ? Omit<Event, "operationId" | "timestamp"> : never;

export interface SourcePlan {
  source: string;
  toAdd: OfferedSkill[];
  toUpdate: OfferedSkill[];
  upToDate: OfferedSkill[];
  toRemove: string[];
}

/** One sync's work on the shelf, and the events that tell the pages of it. */
export class SyncRun {
  readonly #operationId: string;

  constructor(
    private readonly services: FeatureServices,
    private readonly signal: AbortSignal,
  ) {
    this.#operationId = services.surroundings.newId();
  }

  announce(event: EventBody): void {
    const { main, surroundings } = this.services;
    main.announce({ ...event, operationId: this.#operationId, timestamp: surroundings.timestamp() });
  }

  /** With `onlyCode`, that skill is written again even when it seems up to date, and no other is touched. */
  plan(source: string, offered: OfferedSkill[], onlyCode?: string): SourcePlan {
    const { skills } = this.services;
    const isMeant = ({ code }: { code: string }) => code === (onlyCode ?? code);
    const held = skills.table.synced().filter((skill) => skill.source === source);
    const gone = held.filter((skill) => isMeant(skill) && !offered.some(({ code }) => code === skill.code));
    const plan: SourcePlan = { source, toAdd: [], toUpdate: [], upToDate: [], toRemove: gone.map(({ code }) => code) };
    for (const skill of offered.filter(isMeant)) {
      const ours = held.find(({ code }) => code === skill.code);
      if (!ours || !existsSync(join(skills.folders.ofSynced(source, skill.code), SKILL_DOCUMENT)))
        plan.toAdd.push(skill);
      else if (ours.sha256 !== skill.sha256 || onlyCode !== undefined) plan.toUpdate.push(skill);
      else plan.upToDate.push(skill);
    }
    return plan;
  }

  announcePlans(plans: SourcePlan[]): void {
    const codesOf = (skills: OfferedSkill[]) => skills.map(({ code }) => code);
    const entries = plans.map(({ source, toAdd, toUpdate, upToDate, toRemove }) => ({
      appType: source,
      toAdd: codesOf(toAdd),
      toUpdate: codesOf(toUpdate),
      upToDate: codesOf(upToDate),
      toRemove,
    }));
    this.announce({ type: "skill.sync.plan", entries });
  }

  /** A skill that fails keeps its old version, and doesn't stop the others. Resolves with the first failure. */
  async carryOut({ source, toAdd, toUpdate, toRemove }: SourcePlan): Promise<string | undefined> {
    const { skills, surroundings } = this.services;
    for (const code of toRemove) {
      // Its switch stays, for when the skill comes back.
      skills.folders.remove(skills.folders.ofSynced(source, code));
      skills.table.removeSynced(source, code);
    }
    let firstError: string | undefined;
    for (const skill of [...toAdd, ...toUpdate]) {
      this.signal.throwIfAborted();
      const which = { appType: source, skillCode: skill.code };
      this.announce({ type: "skill.sync.skill.started", ...which });
      await surroundings.pause(SKILL_PAUSE_MS, this.signal);
      this.signal.throwIfAborted();
      const error = this.#install(source, skill);
      this.announce({ type: "skill.sync.skill.completed", ...which, ...endingWith(error) });
      firstError ??= error;
    }
    return firstError;
  }

  /** What went wrong, if anything did. */
  #install(source: string, skill: OfferedSkill): string | undefined {
    const { skills, log } = this.services;
    try {
      skills.putSynced(source, skill);
      return undefined;
    } catch (error) {
      log.warn("skill not installed", { source, skill: skill.code });
      return `The skill "${skill.code}" could not be installed: ${messageOf(error)}`;
    }
  }
}

export const endingWith = (error: string | undefined) =>
  error === undefined ? { status: "success" as const } : { status: "failed" as const, error };

export const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error));
