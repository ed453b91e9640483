import { isPlainObject } from "@korvane/protocol";
import { parsed } from "./parsed.ts";

/** What a service says of a failure. Some also send back what they were asked, under other names than these. */
const CODE_FIELD = /^(error_?)?(code|type|status)$/i;
const WORD_FIELD =
  /^(base_resp|detail|error|error_msg|errors|innererror|loc|message|metadata|msg|param|raw|reason|status_msg)$/;

export interface Complaint {
  codes: string;
  words: string;
}

/** `sent`: the request, which a message may quote. */
export function complaintIn(body: string, sent = ""): Complaint {
  const codes: string[] = [];
  const words: string[] = [];
  function read(value: unknown, isCode: boolean): void {
    // A gateway may pass on the words of the service behind it as JSON.
    const inner = typeof value === "string" ? (parsed(value) ?? value) : value;
    if (Array.isArray(inner)) for (const entry of inner) read(entry, isCode);
    else if (isPlainObject(inner)) {
      for (const [name, entry] of Object.entries(inner)) {
        if (CODE_FIELD.test(name) || WORD_FIELD.test(name)) read(entry, CODE_FIELD.test(name));
      }
    } else (isCode ? codes : words).push(`${inner}`);
  }
  read(body, false);
  return { codes: codes.join(" "), words: withoutQuotes(words.join(" "), sent) };
}

/** A quoted sentence stands in the request, too. Single words do anyway, such as the names of its fields. */
function withoutQuotes(words: string, sent: string): string {
  const isQuoted = (piece: string) => /\S\s+\S/.test(piece) && sent.includes(JSON.stringify(piece.trim()).slice(1, -1));
  return words
    .split(/(["'`“”\n{}]|\.{3}|…)/)
    .filter((piece) => !isQuoted(piece))
    .join("");
}
