/*
 * Reads an incoming message to its end and offers its address, headers and parsed body to the
 * handlers. `read` is the only way in: it buffers the bytes, parses them by content type and then
 * calls the private constructor. Parsing doesn't refuse anything; a body that can't be read
 * shrinks to its size, and the `require` methods refuse it later if it doesn't fit their record.
 */
import type { IncomingHttpHeaders, IncomingMessage } from "node:http";
import { buffer } from "node:stream/consumers";
import { gunzipSync } from "node:zlib";
import { type Check, CheckError, check } from "@korvane/protocol";
import { Refusal } from "./answers.ts";

/** A request that has arrived whole. Whatever is asked of it and missing is refused with 400. */
export class ServiceRequest {
  readonly method: string;
  readonly url: URL;
  readonly headers: IncomingHttpHeaders;

  static async read(incoming: IncomingMessage): Promise<ServiceRequest> {
    const bytes = await buffer(incoming);
    return new ServiceRequest(incoming, bytes, await parseBody(bytes, incoming.headers));
  }

  private constructor(
    incoming: IncomingMessage,
    readonly bytes: Buffer,
    /** Unzipped and parsed, as far as that is possible. */
    readonly body: unknown,
  ) {
    this.method = incoming.method ?? "GET";
    // The scheme is http even for a call that came over TLS, so it tells nothing about the
    // connection.
    this.url = new URL(`http://${incoming.headers.host}${incoming.url}`);
    this.headers = incoming.headers;
  }

  header(name: string): string | undefined {
    return this.headers[name.toLowerCase()]?.toString();
  }

  requireHeader(name: string, expected?: string): string {
    const value = this.header(name);
    // Without `expected`, any value passes except an empty one, which counts as missing.
    if (value && value === (expected ?? value)) return value;
    throw new Refusal(400, "BAD_REQUEST", `The header ${name} is missing or wrong.`);
  }

  requireBody<Value>(record: Check<Value>): Value {
    return required(record, this.body);
  }

  requireQuery<Value>(record: Check<Value>): Value {
    // Of a repeated name the last value stays: `?a=1&a=2` gives `{ a: "2" }`.
    return required(record, Object.fromEntries(this.url.searchParams));
  }
}

export function required<Value>(record: Check<Value>, given: unknown): Value {
  const result = check(record, given);
  if (!result.ok) throw new Refusal(400, "BAD_REQUEST", new CheckError(result.issues).message);
  return result.value;
}

/** A form, JSON or lines of JSON; of anything else only the size is told. */
async function parseBody(bytes: Buffer, headers: IncomingHttpHeaders): Promise<unknown> {
  if (bytes.length === 0) return undefined;
  try {
    const type = headers["content-type"];
    if (type?.startsWith("multipart/form-data")) return await parseMultipart(bytes, type);
    const text = (headers["content-encoding"] === "gzip" ? gunzipSync(bytes) : bytes).toString();
    // A body that is labelled as a form but starts with a brace is read as JSON.
    const isForm = type === "application/x-www-form-urlencoded" && !text.startsWith("{");
    return isForm ? Object.fromEntries(new URLSearchParams(text)) : parseJsonOrLines(text);
  } catch {
    return { bytes: bytes.length };
  }
}

/** A field's text, or the list of its files with name, type and size. */
async function parseMultipart(bytes: Buffer, type: string): Promise<Record<string, unknown>> {
  // `Response` is used only for its multipart parser, which finds the boundary in the content
  // type.
  const form = await new Response(new Uint8Array(bytes), { headers: { "content-type": type } }).formData();
  const fields = [...form.keys()].map((name) => {
    const files = form.getAll(name).filter((part) => typeof part !== "string");
    const described = files.map((file) => ({ name: file.name, type: file.type, bytes: file.size }));
    return [name, files.length > 0 ? described : form.get(name)];
  });
  return Object.fromEntries(fields);
}

function parseJsonOrLines(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    const lines = text.trim().split("\n");
    // Two lines `{"a":1}` and `{"a":2}` become a list of two objects. One line that isn't JSON
    // throws, and `parseBody` then tells only the size.
    return lines.map((line) => JSON.parse(line));
  }
}
