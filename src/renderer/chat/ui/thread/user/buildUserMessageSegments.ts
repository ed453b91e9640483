import type { BiDashboardReference } from "@korvane/protocol";
import type { UiMessage, UiMessagePart } from "../../../runtime/messages/UiMessage.ts";
import type { ChatSendPayload, ComposerContentPart } from "../../../runtime/requests/ChatSendPayload.ts";
import { trimMessage } from "../../../trimMessage.ts";
import { textsOf } from "../layout/messageParts.ts";

export type UserMessageSegment =
  | { type: "text"; content: string }
  | { type: "file"; title: string; mimeType?: string | null }
  | { type: "skill"; slug: string }
  | { type: "bi-dashboard"; card: BiDashboardReference };

/** A chip of a stored message, and the words that stand for it in the text. */
interface Marker {
  words: string;
  segment: UserMessageSegment;
}

/** What a user's bubble holds: as it was written here or, for a stored message, with its chips found again in the text. */
export function buildUserMessageSegments(
  message: UiMessage,
  payload: ChatSendPayload | undefined,
): UserMessageSegment[] {
  if (payload?.contentParts?.length) return payload.contentParts.map((part) => segmentOf(part, payload));

  const text = textsOf(message).join("");
  const positionOf = ({ words }: Marker) => (text.includes(words) ? text.indexOf(words) : text.length);
  const markers = message.parts
    .flatMap((part) => markerOf(part, text) ?? [])
    .sort((a, b) => positionOf(a) - positionOf(b));

  const segments: UserMessageSegment[] = [];
  let rest = markers.length > 0 ? text : trimMessage(payload?.text ?? text);
  for (const { words, segment } of markers) {
    const at = rest.indexOf(words);
    if (at > 0) segments.push({ type: "text", content: rest.slice(0, at) });
    if (at >= 0) rest = rest.slice(at + words.length);
    segments.push(segment);
  }
  // The blank after the last chip stays, so that the message reads as it did when it was sent.
  return rest.trim() ? [...segments, { type: "text", content: rest.trimEnd() }] : segments;
}

function segmentOf(part: ComposerContentPart, { references }: ChatSendPayload): UserMessageSegment {
  if (part.type === "text" || part.type === "skill") return part;
  if (part.type === "bi-dashboard-ref") return { type: "bi-dashboard", card: part };
  const reference = references?.find(({ id }) => id === part.referenceId);
  return { type: "file", title: reference?.title || part.referenceId, mimeType: reference?.mimeType };
}

function markerOf(part: UiMessagePart, text: string): Marker | undefined {
  if (part.type === "bi-dashboard-ref")
    return { words: `[${part.title}]`, segment: { type: "bi-dashboard", card: part } };
  if (part.type === "skill-ref") return { words: `/${part.skillId}`, segment: { type: "skill", slug: part.skillId } };
  if (part.type !== "reference-ref" || !part.referenceId) return undefined;
  const { referenceId, mimeType } = part;
  const title = part.title || referenceId;
  const words = text.includes(`@${referenceId}`) ? `@${referenceId}` : `@${title}`;
  return { words, segment: { type: "file", title, mimeType } };
}
