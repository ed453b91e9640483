import { isUtf8 } from "node:buffer";
import { mkdirSync, readFileSync, renameSync } from "node:fs";
import { join } from "node:path";
import { replaceFileSync } from "@korvane/files";
import { PERSONAL_SOURCE, SKILL_NAME_MAX_LENGTH } from "@korvane/protocol";
import { ControlRefusal } from "../../ground/control/ControlPlane.ts";
import type { Wording } from "../../ground/model/wording.ts";
import { namesIn, type SkillFiles } from "./SkillFolders.ts";
import type { Skill, SkillShelf } from "./SkillShelf.ts";
import { SKILL_DOCUMENT, withName } from "./skillDocument.ts";
import { skillNameProblem } from "./skillNameProblem.ts";

/** The skills that the user owns: the only ones that can be changed. The pages show a refusal's message as it is. */
export class PersonalSkills {
  constructor(
    private readonly shelf: SkillShelf,
    private readonly say: Wording,
  ) {}

  create(name: string, content: string, files: SkillFiles = {}): Skill {
    this.#requireFreeName(name);
    const { folders, table } = this.shelf;
    folders.put(join(folders.personal, name), { ...files, [SKILL_DOCUMENT]: renamed(content, name) });
    // A skill of this name may have been switched off and then removed by hand.
    table.setEnabled(PERSONAL_SOURCE, name, true);
    return this.require(name);
  }

  async copy({ folder }: Skill, name: string): Promise<Skill> {
    const { folders, table } = this.shelf;
    this.#requireFreeName(name);
    await folders.copy(folder, (copy) => {
      // Somebody may have taken the name meanwhile.
      this.#requireFreeName(name);
      const document = join(copy, SKILL_DOCUMENT);
      replaceFileSync(document, renamed(readFileSync(document), name));
      mkdirSync(folders.personal, { recursive: true });
      renameSync(copy, join(folders.personal, name));
    });
    table.setEnabled(PERSONAL_SOURCE, name, true);
    return this.require(name);
  }

  /** Replaces its SKILL.md, and tells whether that is a change. */
  edit({ name, skillPath, content: before }: Skill, content: string): boolean {
    const after = withName(content, name);
    if (after === withName(before, name)) return false;
    if (!isUtf8(readFileSync(skillPath))) {
      throw new Error(this.say("skills.notUtf8", { name }));
    }
    replaceFileSync(skillPath, after);
    return true;
  }

  rename(oldName: string, newName: string): Skill {
    const skill = this.require(oldName);
    this.#requireFreeName(newName, oldName);
    const { folders, table } = this.shelf;
    const folder = join(folders.personal, newName);
    const document = renamed(readFileSync(skill.skillPath), newName);
    renameSync(skill.folder, folder);
    table.setEnabled(PERSONAL_SOURCE, oldName, true);
    table.setEnabled(PERSONAL_SOURCE, newName, skill.enabled);
    replaceFileSync(join(folder, SKILL_DOCUMENT), document);
    this.shelf.tellOfRename(oldName, newName);
    return this.require(newName);
  }

  delete(name: string): void {
    this.shelf.folders.remove(this.require(name).folder);
    this.shelf.table.setEnabled(PERSONAL_SOURCE, name, true);
  }

  require(name: string): Skill {
    const [skill] = this.shelf.named(name, PERSONAL_SOURCE);
    if (skill) return skill;
    throw new ControlRefusal("NOT_FOUND", this.say("skills.personalUnknown", { name }));
  }

  /** The name itself or, when it is taken, the name with a number. */
  freeNameLike(wanted: string): string {
    const taken = this.#takenNames();
    let name = wanted;
    for (let number = 2; taken.has(name.toLowerCase()); number++) {
      name = `${wanted.slice(0, SKILL_NAME_MAX_LENGTH - `-${number}`.length)}-${number}`;
    }
    return name;
  }

  #requireFreeName(name: string, ownName?: string): void {
    const problem = skillNameProblem(name, this.say);
    if (problem) throw new ControlRefusal("INVALID_PARAMS", problem);
    if (!this.#takenNames(ownName).has(name.toLowerCase())) return;
    const message = this.say("skills.nameTaken", { name });
    throw new ControlRefusal("INVALID_STATE", message);
  }

  /**
   * Those of all sources, since a chat names a skill without its source, and of folders that only lack a SKILL.md.
   * In lower case, since some file systems tell no difference.
   */
  #takenNames(ownName?: string): Set<string> {
    const others = this.shelf.list().filter(({ source }) => source !== PERSONAL_SOURCE);
    const personal = namesIn(this.shelf.folders.personal).filter((name) => name !== ownName);
    return new Set([...personal, ...others.map(({ name }) => name)].map((name) => name.toLowerCase()));
  }
}

/** A file that the user saved in another encoding keeps its bytes: it is the folder that names a skill. */
function renamed(document: string | Buffer, name: string): string | Buffer {
  return typeof document === "string" || isUtf8(document) ? withName(document.toString(), name) : document;
}
