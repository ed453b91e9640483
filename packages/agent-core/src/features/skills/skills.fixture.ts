import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import type { ControlActionOf, ControlAnswer, ControlParams } from "@korvane/protocol";
import type { TestWindow } from "../../testing/index.ts";
import { freshHome } from "../../testing/testAgent.fixture.ts";
import { skillDocument } from "./skillDocument.ts";

export function writeSkill(parent: string, name: string, files: Record<string, string> = {}): void {
  const document = skillDocument(name, `About ${name}`, `Steps of ${name}`);
  for (const [path, content] of Object.entries({ "SKILL.md": document, ...files })) {
    mkdirSync(dirname(join(parent, name, path)), { recursive: true });
    writeFileSync(join(parent, name, path), content);
  }
}

/** With the one built-in skill "research". */
export function freshRuntimeRoot(): string {
  const root = freshHome();
  writeSkill(join(root, "skills"), "research", { "notes/sources.md": "Where to look" });
  return root;
}

/** Resolves with the answer's data; a refusal rejects, with its code first. */
export const asking =
  <Resource extends "skill" | "skillSync">(window: TestWindow, resource: Resource) =>
  async <Action extends ControlActionOf<Resource>>(action: Action, params: ControlParams<Resource, Action>) => {
    const answer = await window.control(resource, action, params);
    if (!answer.ok) throw new Error(`${answer.error.code}: ${answer.error.message}`);
    return answer.data as ControlAnswer<Resource, Action>;
  };
