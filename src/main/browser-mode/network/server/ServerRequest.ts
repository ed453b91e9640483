import type { IncomingMessage } from "node:http";
import { BROWSER_KEY_HEADER, type Check, check } from "@korvane/protocol";
import { asRecord } from "#shared/looseRecords.ts";
import { Refusal } from "./answers.ts";
import type { BrowserKeys } from "./BrowserKeys.ts";

/** The address of a single tab may have two of them. */
const MAX_BODY_BYTES = 16 * 1024 * 1024;

export class ServerRequest {
  readonly method: string;
  /** Path and query, as received. */
  readonly target: string;
  /** As received: neither decoded nor resolved. */
  readonly path: string;
  /** Of the browser whose key the request carries. Nothing for a stranger. */
  readonly callerStoreId: string | undefined;
  private readonly query: URLSearchParams;

  constructor(
    private readonly incoming: IncomingMessage,
    keys: BrowserKeys,
  ) {
    this.method = incoming.method ?? "GET";
    this.target = incoming.url || "/";
    this.path = this.target.replace(/\?.*/s, "");
    this.query = new URLSearchParams(this.target.slice(this.path.length));
    this.callerStoreId = keys.storeIdOf(this.header(BROWSER_KEY_HEADER));
  }

  /** By its name in lower case. */
  header(name: string): string | undefined {
    return this.incoming.headers[name]?.toString();
  }

  /** No browser learns anything of another one, or does anything to it. A stranger gets only what is public. */
  requireOwnStore(storeId: string): void {
    if (this.callerStoreId !== undefined && storeId !== this.callerStoreId)
      throw new Refusal(403, "storeId of another browser");
  }

  /** Empty when absent. */
  param(name: string): string {
    const value = this.query.get(name) ?? "";
    if (name === "storeId" && value) this.requireOwnStore(value);
    return value;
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
    const { storeId } = asRecord(body);
    if (storeId !== undefined) this.requireOwnStore(String(storeId));
    return result.value;
  }
}
