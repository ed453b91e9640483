import { readFileSync } from "node:fs";
import { join } from "node:path";
import { BUILT_IN_SOURCE, PERSONAL_SOURCE, type PickedSkill, type SkillRecord } from "@korvane/protocol";
import { partition, sortBy, unionBy, uniq } from "es-toolkit";
import type { LoadedSkill, ModelSkills } from "../../ground/model/TurnModel.ts";
import { wordingFor } from "../../ground/model/wording.ts";
import type { CompanyStore } from "../../ground/store/CompanyStore.ts";
import { namesIn, type SkillFiles, SkillFolders } from "./SkillFolders.ts";
import { SkillTable, WHOLE_SOURCE } from "./SkillTable.ts";
import { descriptionOf, SKILL_DOCUMENT, withName } from "./skillDocument.ts";
import { skillNameProblem } from "./skillNameProblem.ts";
import { isInScope, isOwnSource, pluginOf, sourceOfPlugin } from "./skillSources.ts";
import type { OfferedSkill } from "./sync/SkillOffer.ts";

export interface Skill extends SkillRecord {
  enabled: boolean;
  folder: string;
  /** The whole SKILL.md. */
  content: string;
}

export interface PluginSkill {
  name: string;
  /** Its SKILL.md; `skillDocument` makes one. */
  content: string;
  /** Whatever else lies in its folder. */
  files?: SkillFiles;
}

/** Neither a sentence nor an address. */
const CODE = /^[\w-]{1,64}$/;

type Place = Pick<Skill, "source" | "name" | "folder" | "skillCode" | "sha256">;

/** The skills of one company. Their files are read afresh each time, since the user may edit them by hand. */
export class SkillShelf {
  readonly folders: SkillFolders;
  readonly table: SkillTable;
  /** Where the built-in skills are shipped. */
  readonly shippedFolder: string | undefined;
  readonly #renameListeners: ((oldName: string, newName: string) => void)[] = [];

  constructor(runtimeRoot: string | undefined, store: CompanyStore) {
    this.folders = new SkillFolders(store.folder.path);
    this.table = new SkillTable(store.sql);
    this.shippedFolder = runtimeRoot && join(runtimeRoot, "skills");
  }

  /** The scope is a source, or "all". */
  list(scope = "all"): Skill[] {
    return this.#places(scope).flatMap((place) => this.#read(place) ?? []);
  }

  /** Several sources may have one name: then personal comes before built-in, before applications and plugins. */
  named(name: string, scope = "all"): Skill[] {
    const places = this.#places(scope).filter((place) => place.name === name);
    return places.flatMap((place) => this.#read(place) ?? []);
  }

  forModel(picked: PickedSkill[], loaded: LoadedSkill[] = []): ModelSkills {
    const enabled = this.list().filter((skill) => skill.enabled);
    const [found, missingSkills] = partition(picked, (pick) => enabled.some(isMeantBy(pick)));
    const outdated = loaded.filter(
      // One that has only been renamed says the same.
      ({ content }) => !enabled.some((skill) => withName(skill.content, "") === withName(content, "")),
    );
    const followed = uniq(found.flatMap((pick) => enabled.find(isMeantBy(pick)) ?? []));
    return {
      skills: followed.map(({ name, content }) => ({ name, text: content })),
      missingSkills,
      outdatedSkills: outdated.map(({ name }) => name),
      skillCatalog: enabled.flatMap(({ name, description, source }) => {
        if (isOwnSource(source)) return { name, source, description };
        // Text from outside would stand in every request, and could give orders. The model reads it when it asks.
        const isNamedByCodes = [name, pluginOf(source) ?? source].every((it) => CODE.test(it));
        return isNamedByCodes ? { name, source, description: "" } : [];
      }),
    };
  }

  /** With the source that is meant, so that no other source's skill of that name takes its place later. */
  located<Pick extends PickedSkill>(picked: Pick[]): Pick[] {
    if (picked.every(({ source }) => source)) return picked;
    // One that is switched off is meant where no other has the name.
    const skills = partition(this.list(), (skill) => skill.enabled).flat();
    return picked.map((pick) => {
      const found = skills.find(isMeantBy(pick));
      return found ? { ...pick, source: found.source } : pick;
    });
  }

  /** Whether only the user and we have written them. One that was never there has brought no words. */
  areOwn(picked: PickedSkill[]): boolean {
    return this.located(picked).every(({ source }) => source === undefined || isOwnSource(source));
  }

  /** Hears of each personal skill that gets another name. */
  onDidRename(listener: (oldName: string, newName: string) => void): void {
    this.#renameListeners.push(listener);
  }

  tellOfRename(oldName: string, newName: string): void {
    for (const listener of this.#renameListeners) listener(oldName, newName);
  }

  /** Replaces the skill's earlier version, which stays if this fails. */
  putSynced(source: string, { code, sha256, files }: OfferedSkill): void {
    this.folders.put(this.folders.ofSynced(source, code), files);
    this.table.saveSynced({ source, code, sha256 });
  }

  /** Replaces all skills of the plugin ("lark") at once; their source is "plugin:lark". The switches stay. */
  putPluginSkills(plugin: string, skills: PluginSkill[]): void {
    const entries = skills.flatMap(({ name, content, files }) => {
      const problem = skillNameProblem(name, wordingFor("en"));
      if (problem) throw new Error(problem);
      const own = Object.entries({ ...files, [SKILL_DOCUMENT]: content });
      return own.map(([path, file]) => [`${name}/${path}`, file] as const);
    });
    this.folders.put(this.folders.ofPlugin(plugin), Object.fromEntries(entries));
  }

  /** With their switches, and the plugin's. */
  removePluginSkills(plugin: string): void {
    this.folders.remove(this.folders.ofPlugin(plugin));
    this.table.forgetSwitches(sourceOfPlugin(plugin));
  }

  /** While a plugin is off, its skills are listed as switched off. Each keeps its own switch for later. */
  setPluginEnabled(plugin: string, enabled: boolean): void {
    this.table.setEnabled(sourceOfPlugin(plugin), WHOLE_SOURCE, enabled);
  }

  #places(scope: string): Place[] {
    const { folders, shippedFolder } = this;
    const synced = this.table.synced().map(({ source, code, sha256 }): Place => {
      return { source, name: code, skillCode: code, folder: folders.ofSynced(source, code), ...(sha256 && { sha256 }) };
    });
    // A built-in skill needn't wait for its first sync, which may wait for the network.
    const shipped = shippedFolder ? placesIn(shippedFolder, BUILT_IN_SOURCE) : [];
    const builtIn = unionBy(
      synced.filter(({ source }) => source === BUILT_IN_SOURCE),
      shipped.map((place): Place => ({ ...place, skillCode: place.name })),
      ({ name }) => name,
    );
    return [
      ...placesIn(folders.personal, PERSONAL_SOURCE),
      ...sortBy(builtIn, ["name"]),
      ...synced.filter(({ source }) => source !== BUILT_IN_SOURCE),
      ...folders.plugins.flatMap((plugin) => placesIn(folders.ofPlugin(plugin), sourceOfPlugin(plugin))),
    ].filter(({ source }) => isInScope(source, scope));
  }

  #read(place: Place): Skill | undefined {
    const skillPath = join(place.folder, SKILL_DOCUMENT);
    let content: string;
    try {
      content = readFileSync(skillPath, "utf8");
    } catch {
      // Whatever has no readable SKILL.md is no skill, and must not take the others with it.
      return undefined;
    }
    const enabled = ![place.name, WHOLE_SOURCE].some((name) => this.table.isOff(place.source, name));
    return { ...place, skillPath, content, description: descriptionOf(content), enabled };
  }
}

/** Without a source, the first of that name. */
const isMeantBy =
  ({ skillId, source }: PickedSkill) =>
  (skill: Skill) =>
    skill.name === skillId && skill.source === (source ?? skill.source);

function placesIn(parent: string, source: string): Place[] {
  return namesIn(parent).map((name) => ({ source, name, folder: join(parent, name) }));
}
