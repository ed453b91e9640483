import { unescape as decoded } from "node:querystring";
import type { ChatMessage } from "@korvane/protocol";
import { escapeRegExp, once, sortBy, uniq } from "es-toolkit";
import { textOf } from "../../ground/model/messageText.ts";
import type { CompanyStore } from "../../ground/store/CompanyStore.ts";
import { mainIdOf, type Session } from "../../ground/store/Session.ts";
import type { Turn } from "../../ground/store/Turn.ts";
import { isPasted } from "../requests/userMessages.ts";
import { type PastCall, pastCallsIn } from "./pastCalls.ts";
import type { SeenFile } from "./ToolOutput.ts";

interface KnownWork {
  messagesOf(turns: Turn[], sessionId: string): ChatMessage[];
  /** Whether the addresses in a call's result may be opened. */
  findsAddresses(call: PastCall): boolean;
}

/** What has been said and done in a chat, its sub-agents included. Nothing is read until somebody asks. */
export class PastWork {
  readonly #read = once(() => {
    const mainId = mainIdOf(this.session);
    const messagesOf = (id: string) => this.known.messagesOf(this.store.turns.lastOf(id), id);
    const main = messagesOf(mainId);
    // A sub-agent's prompt is the model's word.
    const requests = main.filter(({ role }) => role === "user");
    const all = [...this.store.sessions.childrenOf(mainId).flatMap(({ id }) => messagesOf(id)), ...main];
    const ownCalls = pastCallsIn(messagesOf(this.session.id));
    return { requests, ownCalls, calls: sortBy(pastCallsIn(all), ["startedAt"]) };
  });

  constructor(
    private readonly store: CompanyStore,
    private readonly session: Session,
    private readonly known: KnownWork,
  ) {}

  /** A site or a host, in the person's own words, and not in what they have pasted. */
  isNamed(place: string): boolean {
    const { requests, calls } = this.#read();
    const answers = calls.filter(({ toolName }) => toolName === "request_user_waiting").map(({ data }) => data.answers);
    const typed = [
      ...requests.filter((request) => !isPasted(request)).map(textOf),
      ...answers.flat().flatMap((it) => (Object(it).isPasted ? [] : String(Object(it).freeText ?? ""))),
    ];
    // Not in "shop.example.org", nor within another address, and "localhost" not in "localhost:3000".
    const name = new RegExp(
      String.raw`(?<![\w@./=&?%-])(https?://)?([\w-]+\.)*${escapeRegExp(asWritten(place))}(?![\w-]|[.:]\w)`,
      "i",
    );
    return typed.some((text) => name.test(text));
  }

  /**
   * Whether the address has come in as it stands, with a message, a page, a search or a file. One that the agent has
   * put together itself could tell the site anything that it has read.
   */
  hasFound({ href, host }: URL): boolean {
    const { requests, calls } = this.#read();
    const place = href.slice(href.indexOf(asWritten(host))).replace(/\/$/, "");
    const spellings = [place, decoded(place)].map(escapeRegExp).join("|");
    // Search engines name a result's address in that of a page of theirs, and more behind it.
    const passedOn = escapeRegExp(encodeURIComponent(href));
    const address = new RegExp(
      String.raw`(?<![\w-])((${spellings})/?(?![\w/?&=#%-]|\.\w)|${passedOn}(?![\w.%-]))`,
      "i",
    );
    const isIn = (value: unknown) => address.test((JSON.stringify(value) ?? "").replace(/\\[nrt]/g, " "));
    if (requests.some((request) => isIn(textOf(request)))) return true;
    const isOwnFile = ({ data }: PastCall, place: number) =>
      calls.slice(0, place).some((call) => writesFile(call) && call.data.path === data.path);
    const first = calls.find(
      (call, at) => isIn(call.input) || (this.known.findsAddresses(call) && isIn(call.data) && !isOwnFile(call, at)),
    );
    return first !== undefined && !isIn(first.input);
  }

  /** Those of this session, from its first turn on. */
  get ownCalls(): PastCall[] {
    return this.#read().ownCalls;
  }

  /** How this session last saw the file: when it wrote it, or when it read it, if that was by `then`. */
  seenFile(path: string, then?: string): SeenFile | undefined {
    const isKnown = ({ toolName, endedAt }: PastCall) => !then || toolName !== "read" || endedAt <= then;
    return this.#read().ownCalls.findLast((call) => call.seenFiles[path] && isKnown(call))?.seenFiles[path];
  }

  /** What the agent has written since the person last allowed a command, not counting the one with this id. */
  filesWrittenFor(id: string): string[] {
    const others = this.#read().calls.filter(({ toolCallId }) => toolCallId !== id);
    const since = others.findLastIndex(({ toolName, isAllowed }) => toolName === "exec" && isAllowed) + 1;
    const written = others.slice(since).filter(writesFile);
    return uniq(written.map(({ data }) => String(data.path)));
  }

  /**
   * Files that this session has written and that another one of the same chat has changed since. Each command tells
   * them, so only those since the last one count.
   */
  get changedBeside(): string[] {
    const { calls, ownCalls } = this.#read();
    const told = ownCalls.findLast(({ toolName, hasRun }) => toolName === "exec" && hasRun)?.startedAt ?? "";
    const isOn = (path: unknown) => (call: PastCall) => call.ok && call.data.path === path;
    const written = ownCalls.filter(writesFile).map(({ data }) => String(data.path));
    return uniq(written).filter((path) => {
      const known = ownCalls.findLast(isOn(path))?.endedAt ?? "";
      return calls.filter(isOn(path)).some((call) => writesFile(call) && call.endedAt > known && call.endedAt > told);
    });
  }
}

/** Many a plain word is also the name of a machine. */
const asWritten = (host: string) => (/[.:]/.test(host) ? host : `//${host}`);

const WRITES = ["write", "edit"];
const writesFile = ({ toolName, ok }: PastCall) => ok && WRITES.includes(toolName);
