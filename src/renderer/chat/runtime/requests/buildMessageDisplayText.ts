import type { ChatReference } from "@korvane/protocol";
import { trimMessage } from "../../trimMessage.ts";
import type { ChatSendPayload, ComposerContentPart } from "./ChatSendPayload.ts";

/** The text of the user's message until the agent's own copy has come. Never empty. */
export function buildMessageDisplayText(payload: ChatSendPayload): string {
  const { text, data, contentParts = [], requestedSkills = [], references = [] } = payload;
  const written = contentParts.map((part) => textOfPart(part, references)).join("");
  return (
    trimMessage(written) ||
    trimMessage(text) ||
    requestedSkills.map(({ skillId }) => `/${skillId}`).join(" ") ||
    references.map(({ title }) => title).join(" ") ||
    data.context?.files?.map(({ name }) => name).join(" ") ||
    "+"
  );
}

function textOfPart(part: ComposerContentPart, references: ChatReference[]): string {
  switch (part.type) {
    case "text":
      return part.content;
    case "fileRef":
      return `@${references.find(({ id }) => id === part.referenceId)?.title ?? part.referenceId}`;
    case "skill":
      return `/${part.slug}`;
    case "bi-dashboard-ref":
      return `[${part.title}]`;
    default:
      return "";
  }
}
