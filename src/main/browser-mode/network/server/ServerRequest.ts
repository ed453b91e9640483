import type { IncomingMessage } from "node:http";
import { type Check, check } from "@korvane/protocol";
import { Refusal } from "./answers.ts";

/** Tab icons come inline. */
const MAX_BODY_BYTES = 16 * 1024 * 1024;

export class ServerRequest {
  readonly method: string;
  /** Path and query, as received. */
  readonly target: string;
  /** As received: neither decoded nor resolved. */
  readonly path: string;
  private readonly query: URLSearchParams;

  constructor(private readonly incoming: IncomingMessage) {
    this.method = incoming.method ?? "GET";
    this.target = incoming.url || "/";
    this.path = this.target.replace(/\?.*/s, "");
    this.query = new URLSearchParams(this.target.slice(this.path.length));
  }

  /** By its name in lower case. */
  header(name: string): string | undefined {
    return this.incoming.headers[name]?.toString();
  }

  /** Empty when absent. */
  param(name: string): string {
    return this.query.get(name) ?? "";
  }

  requireParams<const Names extends string[]>(...names: Names): { [Index in keyof Names]: string } {
    const values = names.map((name) => this.param(name));
    if (values.includes("")) throw new Refusal(400, `${names.join(" and ")} required`);
    return values as { [Index in keyof Names]: string };
  }

  /** Nothing when more arrives than the limit, or when the request breaks off. Waits for its end either way. */
  async readBytes(limit: number): Promise<Buffer | undefined> {
    const chunks: Buffer[] = [];
    let size = 0;
    try {
      for await (const chunk of this.incoming) {
        size += chunk.length;
        if (size <= limit) chunks.push(chunk);
      }
    } catch {
      return undefined;
    }
    return size <= limit ? Buffer.concat(chunks) : undefined;
  }

  async readText(): Promise<string> {
    const bytes = await this.readBytes(MAX_BODY_BYTES);
    if (!bytes) throw new Refusal(413, "request body exceeds size limit");
    return bytes.toString();
  }

  /** The checked body. The texts are those of the refusals: for wrong fields, and for what isn't JSON. */
  async readRecord<Value>(record: Check<Value>, wrongFields: string, notJson = "invalid json body"): Promise<Value> {
    const text = await this.readText();
    let body: unknown;
    try {
      body = JSON.parse(text);
    } catch {
      throw new Refusal(400, notJson);
    }
    const result = check(record, body);
    if (!result.ok) throw new Refusal(400, wrongFields);
    return result.value;
  }
}
