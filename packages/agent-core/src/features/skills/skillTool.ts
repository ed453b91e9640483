import { readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { systemErrorCode } from "@korvane/files";
import { decodeText, nonBlankText, openRecord, PERSONAL_SOURCE, z } from "@korvane/protocol";
import { lastingChange } from "../../conversation/tools/lastingChange.ts";
import { pastCallsIn } from "../../conversation/tools/pastCalls.ts";
import { defineTool, type Tool, type ToolScope, writtenAt } from "../../conversation/tools/Tool.ts";
import { startOf } from "../../ground/model/messageText.ts";
import { PersonalSkills } from "./PersonalSkills.ts";
import type { Skill, SkillShelf } from "./SkillShelf.ts";
import { descriptionOf } from "./skillDocument.ts";
import { skillFileTree } from "./skillFileTree.ts";
import { isOwnSource, pluginOf } from "./skillSources.ts";

const DESCRIPTION_LENGTH = 300;
const FILE_LIMIT_BYTES = 256 * 1024;

const SkillArgs = openRecord({
  action: z.enum(["use", "create", "edit"]).default("use"),
  name: nonBlankText.optional().describe("use: without it, the skills of plugins and applications are described"),
  source: nonBlankText.optional().describe("use: only needed when several skills have this name"),
  file: nonBlankText.optional().describe("use: a relativePath of its fileTree, to get that file instead"),
  content: z.string().optional().describe("create, edit: the whole SKILL.md, with a description in its front matter"),
  files: z.record(z.string(), z.string()).optional().describe("create: further files, by their paths in its folder"),
});
type SkillArgs = z.infer<typeof SkillArgs> & { name: string };

type SkillScope = ToolScope & { skills: SkillShelf };

export function skillTool(skills: SkillShelf): Tool {
  const actions = { use: useSkill, create: createSkill, edit: editSkill };
  return defineTool({
    name: "skill",
    description:
      "Loads a skill's instructions or one of its files, or creates or edits a personal skill. " +
      "A new skill whose name is taken gets a number: its result has the name to use. " +
      "One that the user has as files: create it with only its front matter, then copy them all into the result's folder. " +
      "Load a skill before you edit it.",
    resultOrigin: ({ source, error }) => (error !== undefined || isOwnSource(source) ? "ours" : "mixed"),
    args: SkillArgs,
    prepare({ name, ...given }, scope) {
      if (!name && given.action === "use") return { work: async () => ({ ok: true, data: describeOthers(skills) }) };
      if (!name) throw new Error(`"${given.action}" needs the skill's "name"`);
      const args = { name, ...given };
      // The tool as a whole stays in plan mode, where a skill's instructions are as useful as anywhere.
      if (args.action !== "use" && scope.run.turn.mode === "plan") throw new Error("Plan mode changes no skill");
      const { say } = scope.run;
      return {
        operation:
          args.action === "use"
            ? undefined
            : lastingChange("skill", scope.run, say("skills.change"), name, {
                ...args,
                action: say(`actions.${args.action}`),
              }),
        work: async () => ({ ok: true, data: actions[args.action](args, { ...scope, skills }) }),
      };
    },
  });
}

/** They are others' words, which the model gets only when it asks for them. */
function describeOthers(skills: SkillShelf) {
  const others = skills.list().filter(({ enabled, source }) => enabled && !isOwnSource(source));
  return {
    skills: others.map(({ name, source, description }) => ({
      name,
      source,
      description: startOf(description, DESCRIPTION_LENGTH),
    })),
  };
}

function useSkill({ name, source, file }: SkillArgs, scope: SkillScope) {
  const { main, surroundings } = scope.run.services;
  const startedAt = surroundings.now();
  const skill = requireEnabled(name, source, scope);
  if (file) return fileOf(skill, file);
  const loaded = packageOf(skill);
  const trigger = {
    trigger_id: scope.toolCallId,
    skill_id: name,
    session_id: scope.run.turn.sessionId,
    trigger_mode: "agent_tool_call",
    trigger_result: "success",
    duration_ms: Math.max(0, surroundings.now() - startedAt),
  } as const;
  main.track("skill_triggered", { ...trigger, skill_name: name, skill_source: skill.source });
  const plugin = pluginOf(skill.source);
  if (plugin) main.track("plugin_skill_triggered", { ...trigger, plugin_id: plugin, plugin_name: plugin });
  return loaded;
}

function createSkill({ name: wanted, content, files = {} }: SkillArgs, { run, skills }: SkillScope) {
  const { main, surroundings } = run.services;
  const startedAt = surroundings.now();
  const personal = new PersonalSkills(skills, run.say);
  const name = personal.freeNameLike(wanted);
  const track = (outcome: { result: "success" | "failure"; error_code?: string }) =>
    main.track("skill_personal_created", {
      skill_id: name,
      skill_type: "personal",
      create_source: "create",
      has_attachment: Object.keys(files).length > 0,
      creation_latency_ms: Math.max(0, surroundings.now() - startedAt),
      ...outcome,
    });
  try {
    const created = packageOf(personal.create(name, requireDocument(content), files));
    track({ result: "success" });
    return created;
  } catch (error) {
    track({ result: "failure", error_code: systemErrorCode(error) ?? "INVALID_PARAMS" });
    throw error;
  }
}

function editSkill({ name, content, files = {} }: SkillArgs, scope: SkillScope) {
  const { services, say } = scope.run;
  if (Object.keys(files).length > 0) throw new Error('"edit" replaces only the SKILL.md, and takes no "files"');
  const skill = requireEnabled(name, PERSONAL_SOURCE, scope);
  requireSeen(skill, scope);
  const personal = new PersonalSkills(scope.skills, say);
  const changed = personal.edit(skill, requireDocument(content));
  services.main.track("skill_personal_edited", {
    skill_id: name,
    skill_source: "personal",
    edit_type: "content",
    edit_source: "chat",
    content_changed: changed,
  });
  return { ...packageOf(personal.require(name)), changed };
}

function requireEnabled(name: string, source: string | undefined, { run, skills }: SkillScope): Skill {
  const known = skills.named(name, source);
  const skill = known.find(({ enabled }) => enabled);
  if (skill) return skill;
  if (known.length > 0) throw new Error(run.say("skills.switchedOff", { name }));
  const where = source ? ` (${source})` : "";
  throw new Error(run.say("skills.unknownThere", { name, where }));
}

/** The user or another chat may have changed the file meanwhile, and an edit replaces all of it. */
function requireSeen({ name, content }: Skill, scope: ToolScope): void {
  const { transcript, say } = scope.run;
  const seen = pastCallsIn(transcript.messages).findLast(({ toolName, input, endedAt, data }) => {
    const isKnown = Object(input).content !== undefined || endedAt <= writtenAt(scope);
    return isKnown && toolName === "skill" && data.name === name && data.source === PERSONAL_SOURCE;
  });
  if (!seen) throw new Error(`Load the skill "${name}" before you edit it`);
  if (seen.data.content === content) return;
  throw new Error(say("skills.changedSinceLoaded", { name }));
}

function requireDocument(content = ""): string {
  if (descriptionOf(content)) return content;
  throw new Error('"content" must be a whole SKILL.md, with a description in its front matter');
}

/** The pages draw a result with `name`, `description` and `fileTree` as a package. */
function packageOf(skill: Skill) {
  const { name, description, source, folder, content } = skill;
  return { name, description, source, folder, content, fileTree: skillFileTree(skill) };
}

/** And one with `filename` and `content` as a file. */
function fileOf(skill: Skill, file: string) {
  const entry = skillFileTree(skill).find(({ relativePath }) => relativePath === file);
  if (!entry) throw new Error(`The skill "${skill.name}" has no file "${file}"`);
  const path = join(skill.folder, entry.relativePath);
  if (statSync(path).size > FILE_LIMIT_BYTES) throw new Error(`${path} is too large to load at once`);
  const bytes = readFileSync(path);
  const shown = bytes.includes(0) ? { kind: "binary", content: "" } : { kind: "text", content: decodeText(bytes) };
  return { filename: entry.filename, path, source: skill.source, ...shown };
}
