import { type ChatMessage, isPlainObject, type ToolResultPart } from "@korvane/protocol";
import { once } from "es-toolkit";
import { textOf } from "../../ground/model/messageText.ts";
import type { CompanyStore } from "../../ground/store/CompanyStore.ts";
import type { Session } from "../../ground/store/Session.ts";

/** Text that neither the user nor we wrote. It is "retold" where the model's own words may come back in it. */
export type OutsideText = "firsthand" | "retold";

const ADDRESS = /https?:\/\/[^\s"<>`\\，。；、）]+/gi;
/** People leave out the scheme. */
const TYPED_ADDRESS =
  /(?<![\w@./-])(?:https?:\/\/)?(?:localhost|\[[\da-f:.]+\]|[\w-]+(?:\.[\w-]+)+)(?::\d+)?(?:[/?#][^\s"<>`，。；、）]*)?|https?:\/\/\S+/gi;

/**
 * Who said what in a session, its sub-agents included. A page that the model has read may be giving it orders, so
 * tools ask here before they do what such a page could want. Nothing is read until one asks.
 */
export class SessionSources {
  readonly #read = once(() => {
    const mainId = this.session.parent?.sessionId ?? this.session.id;
    const messagesOf = (id: string) => this.store.messages.ofTurns(this.store.turns.lastOf(id));
    const main = messagesOf(mainId);
    const all = [...main, ...this.store.sessions.childrenOf(mainId).flatMap(({ id }) => messagesOf(id))];
    // A sub-agent's prompt is the model's word.
    const requests = main.filter(({ role }) => role === "user");
    return { requests, results: all.flatMap(({ parts }) => parts.filter((part) => part.type === "tool-result")) };
  });

  constructor(
    private readonly store: CompanyStore,
    private readonly session: Session,
    private readonly outsideTextOf: (toolName: string) => OutsideText | undefined,
  ) {}

  get holdsOutsideText(): boolean {
    const { requests, results } = this.#read();
    return results.some(({ toolName }) => this.outsideTextOf(toolName)) || requests.some(hasPicture);
  }

  /** With its port: "localhost:3000" says nothing about the other programs on this computer. */
  hasUserTypedHost({ host }: URL): boolean {
    return this.#typedAddresses().some((typed) => typed.host === host);
  }

  /** An address that the model has put together could carry anything that it has read. */
  isNamed(address: URL): boolean {
    const { results } = this.#read();
    // Reading back what it has written tells the model nothing but its own words.
    const written = new Set(results.flatMap((it) => (this.outsideTextOf(it.toolName) ? [] : (dataOf(it).path ?? []))));
    const isFirsthand = (result: ToolResultPart) =>
      result.ok && this.outsideTextOf(result.toolName) === "firsthand" && !written.has(dataOf(result).path ?? "");
    const told = results.filter(isFirsthand).flatMap((result) => textsIn(dataOf(result)));
    const placeOf = ({ href, protocol }: URL) => href.slice(protocol.length);
    return [...this.#typedAddresses(), ...addressesIn(told, ADDRESS)].some((it) => placeOf(it) === placeOf(address));
  }

  #typedAddresses(): URL[] {
    const { requests, results } = this.#read();
    const answers = results
      .filter(({ toolName }) => toolName === "request_user_waiting")
      .flatMap((result) => dataOf(result).answers)
      .flatMap((answer) => (isPlainObject(answer) ? textsIn(answer.freeText) : []));
    return addressesIn([...requests.map(textOf), ...answers], TYPED_ADDRESS);
  }
}

const hasPicture = ({ parts }: ChatMessage) =>
  parts.some((part) => part.type === "reference-ref" && part.mimeType?.startsWith("image/"));

function dataOf({ output }: ToolResultPart): Record<string, unknown> {
  return isPlainObject(output) && isPlainObject(output.data) ? output.data : {};
}

function textsIn(value: unknown): string[] {
  if (typeof value === "string") return [value];
  return typeof value === "object" && value !== null ? Object.values(value).flatMap(textsIn) : [];
}

function addressesIn(texts: string[], pattern: RegExp): URL[] {
  // What ends it may belong to the address or to the sentence.
  const found = texts
    .flatMap((text) => text.match(pattern) ?? [])
    .flatMap((it) => [it, it.replace(/[.,;:!?')\]]{1,4}$/, "")]);
  return found
    .map((address) => (/^https?:/i.test(address) ? address : `http://${address}`))
    .flatMap((address) => (URL.canParse(address) ? new URL(address) : []));
}
