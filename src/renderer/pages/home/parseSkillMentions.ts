import type { SkillOption } from "../../chat/runtime/transport/ChatTransport.ts";
import type { ChatContentItem } from "../../shell/slots/ChatSlots.ts";

/** "使用 /name", "和 $name" or "、/name". Without such a lead-in, a slash or a dollar sign is text. */
const MENTION = /((?:使用|和|、)\s*)[$/]([^\s，,。；;、！？!?]+)/g;

/** A prompt as content for a composer. A skill that isn't in the list keeps its written name, and has no source. */
export function parseSkillMentions(text: string, skills: readonly Omit<SkillOption, "description">[]) {
  const items: ChatContentItem[] = [];
  let position = 0;
  for (const { 0: mention, 1: leadIn = "", 2: written = "", index } of text.matchAll(MENTION)) {
    const known = skills.find(({ id, slug, name }) => [id, slug, name].includes(written));
    const { id = written, slug = written, name = written, source } = known ?? {};
    items.push(
      { type: "text", value: text.slice(position, index + leadIn.length) },
      { type: "skill", skillId: id, slug, name, ...(source && { source }) },
    );
    position = index + mention.length;
  }
  if (position < text.length || items.length === 0) items.push({ type: "text", value: text.slice(position) });
  return items;
}
