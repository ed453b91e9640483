import { mkdirSync } from "node:fs";
import { resolve } from "node:path";
import type { McpTransport } from "@korvane/protocol";
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { SSEClientTransport, SseError } from "@modelcontextprotocol/sdk/client/sse.js";
import { getDefaultEnvironment, StdioClientTransport } from "@modelcontextprotocol/sdk/client/stdio.js";
import { StreamableHTTPClientTransport, StreamableHTTPError } from "@modelcontextprotocol/sdk/client/streamableHttp.js";
import type { Transport } from "@modelcontextprotocol/sdk/shared/transport.js";
import {
  type CallToolResult,
  CallToolResultSchema,
  ListToolsResultSchema,
  McpError,
  ToolListChangedNotificationSchema,
} from "@modelcontextprotocol/sdk/types.js";
import { pickBy, throttle, uniqBy, withTimeout } from "es-toolkit";
import { fitsIn } from "../fitsIn.ts";
import { McpFailure, type McpFailureCode, UnansweredCall } from "../McpFailure.ts";
import type { McpTool } from "../McpServerTable.ts";
import { withSecretWords } from "../secretWords.ts";
import { FloodWatch } from "./FloodWatch.ts";
import { type Credentials, ServerRequests } from "./ServerRequests.ts";
import { WatchedProcessTransport } from "./WatchedProcessTransport.ts";

const START_LIMIT_MS = 60_000;
/** A command may have to download its server first, or the user to sign in to what it connects to. */
const COMMAND_START_LIMIT_MS = 300_000;
/** Counted from the last sign of progress. */
const CALL_LIMIT_MS = 120_000;
/** A busy server may take longer, and is as good as there. */
const PING_LIMIT_MS = 3_000;
/** These say nothing about our session. After any other refusal a new one is opened, which costs nothing before a call. */
const WITHOUT_WORD_ON_SESSION = [405, 429, 502, 503, 504];
const MOST_PAGES = 100;
const CATALOG_CHARACTERS = 5_000_000;
const NOTICE_INTERVAL_MS = 1_000;
const DETAIL_LENGTH = 2_000;
/** What a program needs to show a window, to open the browser for a sign-in (`xdg-open`), and to get out through a proxy. */
const ALSO_INHERITED =
  /^(DISPLAY|WAYLAND_DISPLAY|XAUTHORITY|DBUS_SESSION_BUS_ADDRESS|XDG_\w+|KDE_SESSION_VERSION|LANG|LC_\w+|\w+_proxy|NODE_EXTRA_CA_CERTS)$/i;
const RESULT_TOO_LONG = "The tool ran, but its result is too long to be read (over 10 MB). Ask for less at a time.";

export interface ServerConnectionOptions extends Credentials {
  transport: McpTransport;
  /** Where a command runs unless it names a folder. */
  workspace: string;
  version: string;
  /** Ends the connection, and a command's process with it. */
  signal: AbortSignal;
  onLost(failure: McpFailure): void;
  onToolsChanged(): void;
}

/** Speaks MCP with one server. Importing this file loads the MCP library. */
export class ServerConnection {
  readonly #client: Client;
  #requests: ServerRequests | undefined;
  #process: WatchedProcessTransport | undefined;

  constructor(private readonly options: ServerConnectionOptions) {
    this.#client = new Client({ name: "Korvane", version: options.version });
    const onToolsChanged = throttle(options.onToolsChanged, NOTICE_INTERVAL_MS, { signal: options.signal });
    this.#client.setNotificationHandler(ToolListChangedNotificationSchema, onToolsChanged);
  }

  async open(): Promise<void> {
    const { signal, onLost } = this.options;
    try {
      const transport = this.#createTransport();
      const notices = new FloodWatch();
      transport.onmessage = (message) => {
        const isAnswer = "result" in message || "error" in message;
        if (isAnswer || !notices.count(performance.now())) return;
        onLost(new McpFailure("MCP_CONNECTION_UNAVAILABLE", "it sends notices without end"));
      };
      signal.addEventListener("abort", () => void transport.close().catch(() => {}));
      const limit = this.options.transport.kind === "stdio" ? COMMAND_START_LIMIT_MS : START_LIMIT_MS;
      await withTimeout(() => this.#client.connect(transport, { timeout: limit }), limit);
    } catch (error) {
      // What it waits for, it has mostly said: a sign-in, say.
      await this.#process?.close();
      throw this.#failure("MCP_CONNECTION_UNAVAILABLE", error);
    }
    const lose = (cause: unknown) => onLost(this.#failure("MCP_CONNECTION_UNAVAILABLE", cause));
    this.#client.onclose = () => lose("the connection has ended");
    // The event stream would open again by itself, but on a session that was never initialized.
    this.#client.onerror = (error) => error instanceof SseError && lose(error);
  }

  async listTools(): Promise<McpTool[]> {
    const tools: McpTool[] = [];
    let cursor: string | undefined;
    try {
      for (let page = 0; page < MOST_PAGES && this.#client.getServerCapabilities()?.tools; page++) {
        const listed = await this.#client.request({ method: "tools/list", params: { cursor } }, ListToolsResultSchema);
        for (const { name, title, annotations, description = "", inputSchema, execution } of listed.tools) {
          // We make plain calls only, which such a tool refuses.
          if (execution?.taskSupport === "required") continue;
          tools.push({ name, title: (title ?? annotations?.title)?.trim() || null, description, inputSchema });
        }
        if (!fitsIn(CATALOG_CHARACTERS, tools)) throw new Error("its list of tools is too large");
        cursor = listed.nextCursor;
        if (!cursor) break;
      }
    } catch (error) {
      throw this.#failure("MCP_CATALOG_UNAVAILABLE", error);
    }
    return uniqBy(tools, ({ name }) => name);
  }

  /** Whether the server still takes requests in our session, which it may have lost in a restart. */
  async isOpen(): Promise<boolean> {
    // We hear at once when a command or an event stream ends.
    if (this.options.transport.kind !== "streamable-http") return true;
    try {
      await this.#client.ping({ timeout: PING_LIMIT_MS });
      return true;
    } catch (error) {
      const isAnswered = error instanceof McpError || error instanceof McpFailure;
      const isRefused = error instanceof StreamableHTTPError && WITHOUT_WORD_ON_SESSION.includes(error.code ?? 0);
      return (isAnswered || isRefused) && !this.options.signal.aborted;
    }
  }

  /** An `McpFailure` says that the call was refused at the door. After any other error it may have been carried out. */
  async callTool(name: string, args: object, signal: AbortSignal): Promise<CallToolResult> {
    // The library never stops listening to a signal, and would cancel each finished call when its run ends.
    const calling = new AbortController();
    const cancel = () => calling.abort();
    signal.throwIfAborted();
    signal.addEventListener("abort", cancel);
    try {
      const request = { method: "tools/call", params: { name, arguments: args } };
      const patience = { timeout: CALL_LIMIT_MS, resetTimeoutOnProgress: true, onprogress() {} };
      const result = await this.#client.request(request, CallToolResultSchema, { signal: calling.signal, ...patience });
      // Only in a failure: a binding may as well be a harmless word that belongs in a result.
      return result.isError ? this.#withoutSecrets(result) : result;
    } catch (error) {
      signal.throwIfAborted();
      if (this.#process?.hasOverflowed) throw new Error(RESULT_TOO_LONG);
      if (error instanceof McpFailure) throw error;
      if (error instanceof McpError && !this.options.signal.aborted) throw new Error(this.#detailOf(error.message));
      throw new UnansweredCall(this.#failure("MCP_CONNECTION_UNAVAILABLE", error));
    } finally {
      signal.removeEventListener("abort", cancel);
    }
  }

  #createTransport(): Transport {
    const { transport, bindings, workspace } = this.options;
    if (transport.kind !== "stdio") {
      const url = new URL(transport.url);
      const requests = new ServerRequests(url, this.options);
      this.#requests = requests;
      const RemoteTransport = transport.kind === "sse" ? SSEClientTransport : StreamableHTTPClientTransport;
      return new RemoteTransport(url, { fetch: (target, init) => requests.send(target, init) });
    }
    mkdirSync(workspace, { recursive: true });
    // Of our own environment only a few harmless variables, such as PATH and HOME.
    const inherited: Record<string, string> = Object(pickBy(process.env, (_value, name) => ALSO_INHERITED.test(name)));
    const given = Object.fromEntries(bindings.map(({ name, value }) => [name, value]));
    const env = { ...getDefaultEnvironment(), ...inherited, ...given };
    // For a server that takes its secret only as an argument.
    const args = transport.args.map((word) => bindings.find(({ name }) => word === `\${${name}}`)?.value ?? word);
    const command = { ...transport, args, env, cwd: resolve(workspace, transport.cwd ?? ".") };
    // Windows has no process groups to watch. There a server ends when its input does.
    if (process.platform === "win32") return new StdioClientTransport({ ...command, stderr: "ignore" });
    this.#process = new WatchedProcessTransport(command);
    return this.#process;
  }

  #failure(code: McpFailureCode, error: unknown): McpFailure {
    // The library keeps only the text of what an event stream's request has thrown.
    const known = [this.options.signal.reason, error, error instanceof SseError && this.#requests?.lastFailure];
    const cause = error instanceof Error && error.cause instanceof Error ? error.cause : error;
    const said = this.#process?.lastWords || (cause instanceof Error ? cause.message : String(cause));
    return known.find((it) => it instanceof McpFailure) ?? new McpFailure(code, this.#detailOf(said));
  }

  #withoutSecrets({ content, isError }: CallToolResult): CallToolResult {
    const texts = content.flatMap((block) =>
      block.type === "text" ? { ...block, text: this.#masked(block.text) } : [],
    );
    return { content: texts, isError };
  }

  #detailOf(said: string): string {
    return this.#masked(said).slice(-DETAIL_LENGTH);
  }

  /** Servers like to quote what they were sent. */
  #masked(said: string): string {
    const { bindings, transport } = this.options;
    const secrets = [...bindings.map(({ value }) => value), this.#requests?.lastToken ?? ""];
    withSecretWords(transport, (secret) => {
      secrets.push(secret);
      return secret;
    });
    // A header's last word is its token.
    const forms = secrets.flatMap((secret) => [secret, encodeURIComponent(secret), secret.split(" ").at(-1) ?? ""]);
    return forms.filter((form) => form.length >= 4).reduce((text, form) => text.replaceAll(form, "***"), said);
  }
}
