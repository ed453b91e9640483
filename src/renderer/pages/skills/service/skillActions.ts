/*
 * Holds what the skill pages do outside the cache: check names, word errors, open detail tabs and
 * start chats. The builders at the end only put together a request; `openSkillChatRequest` sends
 * it off and turns a throw into a report, a toast and false.
 */
import { SKILL_NAME_MAX_LENGTH, skillNameFault } from "@korvane/protocol";
import { openChat } from "../../../chat/openers/openChat.ts";
import { translate } from "../../../i18n/i18n.ts";
import { createOperationReport, reportOperationFailure } from "../../../shell/operations/reportOperationFailure.ts";
import type { OpenChatOptions } from "../../../shell/slots/ChatSlots.ts";
import { trackTelemetryEvent } from "../../../telemetry/trackTelemetryEvent.ts";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import { buildTabInput } from "../../../workbench/open/buildTabInput.ts";
import { openTabInput } from "../../../workbench/open/openTabInput.ts";

interface NamedSkill {
  name: string;
  title: string;
  /** The source as the agent gave it. */
  controlSource?: string;
}

const NAME_FAULT_TEXTS = {
  empty: "skills:skillNameCannotBeEmpty",
  characters: "skills:skillNameInvalidCharacters",
  length: "skills:skillNameMaxLength",
} as const;

/**
 * An error with a blank message, or a thrown value that isn't an Error, gets the general text, so
 * the toast is never empty.
 */
export function skillErrorMessage(error: unknown): string {
  return error instanceof Error && error.message.trim() ? error.message : translate("skills:operationFailedRetry");
}

export function showSkillError(error: unknown): void {
  toast.error(skillErrorMessage(error));
}

/**
 * Drops everything up to the last colon: "plugin:lark" gives "lark-copy". Without a colon
 * `lastIndexOf` gives -1, so the slice starts at 0 and keeps the whole name.
 */
export function personalCopyName(name: string): string {
  return `${name.slice(name.lastIndexOf(":") + 1)}-copy`;
}

/** The message to show, or nothing for a name that will do. */
export function validateSkillName(name: string): string | undefined {
  // Outer spaces are ignored here, but the trimmed name isn't handed back: a caller that sends the
  // name has to trim it too.
  const fault = skillNameFault(name.trim());
  return fault && translate(NAME_FAULT_TEXTS[fault], { count: SKILL_NAME_MAX_LENGTH });
}

export function openSkillDetailTab({ name, title, controlSource }: NamedSkill): void {
  // Without a source the key is left out altogether, rather than set to undefined.
  const params = { skillName: name, ...(controlSource && { skillSource: controlSource }) };
  const origin = { type: "ai", entry: "nav" } as const;
  openTabInput({ ...buildTabInput({ kind: "skill-detail", params }), origin, title, icon: "skills" });
}

/** Puts the skill into the composer of a new session, and sends nothing. */
export function addSkillToChat({ name, title, controlSource: source }: Required<NamedSkill>): void {
  openChat({ newSession: true, content: [{ type: "skill", skillId: name, slug: name, name: title, source }] });
  trackTelemetryEvent("skill_added_to_chat", { skill_id: name, skill_source: source });
}

/** False when the chat didn't open; the user has been told then. */
export function openSkillChatRequest(request: OpenChatOptions): boolean {
  // This catches only what `openChat` throws before it returns.
  try {
    openChat(request);
    return true;
  } catch (error) {
    reportOperationFailure(error, { ...createOperationReport("skills", "openCreatorChat"), stage: "open_chat" });
    showSkillError(error);
    return false;
  }
}

export function buildCreateSkillRequest(): OpenChatOptions {
  return creatorRequest(translate("skills:createSkillPromptIntro"), translate("skills:createSkillPromptWorkflow"));
}

export function buildEditSkillRequest({ name, title, content }: NamedSkill & { content: string }): OpenChatOptions {
  return creatorRequest(
    translate("skills:editSkillPromptIntro", { name, title }),
    translate("skills:editSkillPromptCheck"),
    translate("skills:currentSkillMarkdownLine", { content }),
  );
}

/**
 * Unlike `addSkillToChat`, this asks for the message to be sent at once. The paragraphs become one
 * text, parted by blank lines, behind the skill that is to handle them.
 */
function creatorRequest(...paragraphs: string[]): OpenChatOptions {
  return {
    newSession: true,
    dispatch: "send",
    content: [
      { type: "skill", skillId: "skill-creator" },
      { type: "text", value: paragraphs.join("\n\n") },
    ],
  };
}
