import { unescape as decodeCodes } from "node:querystring";
import {
  type ApprovalPreviewItem,
  type ChatMessage,
  check,
  isPlainObject,
  type PickedSkill,
  type TextPiece,
  typedPieces,
} from "@korvane/protocol";
import { escapeRegExp, once, sortBy, uniq } from "es-toolkit";
import { textOf } from "../../ground/model/messageText.ts";
import type { CompanyStore } from "../../ground/store/CompanyStore.ts";
import { mainIdOf, type Session } from "../../ground/store/Session.ts";
import type { Turn } from "../../ground/store/Turn.ts";
import { HandedInTexts, requestedSkillsOf } from "../requests/userMessages.ts";
import { addressesIn, holdsOnlyAddresses, textsIn, typedAddressesIn } from "./addressesIn.ts";
import { isOnSameSite } from "./isOnSameSite.ts";
import { type PastCall, pastCallsIn } from "./pastCalls.ts";
import { realPathOf } from "./realPathOf.ts";

/** "Remember that", "Every morning at 9,": so people say that something is to last. */
const INTRODUCTION = new RegExp(
  [
    "^(?:please )?(?:remember|note|keep in mind)(?: that|:)? ",
    "^(?:every|each) (?:hour|day|morning|noon|afternoon|evening|night|week|month|\\w+day)(?: at [\\d:.]+(?: ?[ap]m)?)?,? ",
    "^请?记住[:：，,]?",
    "^每(?:小时|天|日|周[一二三四五六日]?|月)(?:早上|上午|中午|下午|晚上)?(?: ?[\\d一二三四五六七八九十]+ ?点)?[，,]?",
  ].join("|"),
  "i",
);
const SENTENCE_ENDS = /(?<=[.!?])\s+|(?<=[。！？])|\n+/;
/** Each link that is followed can tell its site one letter of what the model has read. */
const MOST_LINKS_FOLLOWED = 5;
/** A page decodes what it is given once, and perhaps a second page once more. */
const MOST_DECODINGS = 4;
/** "https://shop.example/" tells its owner nothing, as "secret.shop.example" could. */
const NAME_OF_SITE = /^https?:\/\/(?:www\.)?[\w-]+\.[\w-]+\/$/;

/** Whose words an act carries out. */
export type Origin =
  /** The person has typed them, in a message, an answer or a task. */
  | "typed"
  /** The agent's own, in a session that holds nothing from outside. */
  | "ours"
  /** They stand in a text from outside just so, as a link of a page does. */
  | "found"
  /** The agent's, after it has read text from outside: that may have ordered them, or be what they tell. */
  | "mixed";

export interface AnswerSource {
  /**
   * Whose words a tool's results are. "ours" are only our own and the user's; "found" ones bring addresses that may be
   * opened. One that says nothing brings "mixed" words: the model's own may stand among those from outside. The data of
   * a failed call have an "error", which may quote others.
   */
  resultOrigin?: Origin | ((data: Record<string, unknown>) => Origin);
}

export interface KnownSources {
  messagesOf(turns: Turn[], sessionId: string): ChatMessage[];
  toolNamed(name: string): AnswerSource | undefined;
  /** Whether the skills that a message asks for are built in or the user's own. */
  areOwnSkills(picked: PickedSkill[]): boolean;
}

/**
 * Who said what in a session, its sub-agents included. A page that the model has read may be giving it orders, so
 * tools ask here before they do what such a page could want. Nothing is read until one asks.
 */
export class SessionSources {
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
    private readonly known: KnownSources,
  ) {}

  /** Text that neither the user nor we wrote. Whatever isn't known to be ours counts as such. */
  get holdsOutsideText(): boolean {
    const { requests, calls } = this.#read();
    return calls.some((call) => this.#isFromOutside(call)) || requests.some((it) => this.#bringsAny(it));
  }

  /** Whether such text came in then, other than by calls that are `known`. */
  hasHeardBetween(start: string, end: string, known: (call: PastCall) => boolean): boolean {
    const calls = this.#read().calls.filter(({ endedAt }) => endedAt >= start && endedAt <= end);
    return calls.some((call) => this.#isFromOutside(call) && !known(call));
  }

  /** The files that this session's browser calls have downloaded, and those that the user has let it read. */
  get obtainedPaths(): string[] {
    return this.#read().calls.flatMap(({ toolName, ok, data, isAllowed }) => {
      if (ok && toolName === "read" && isAllowed && typeof data.path === "string") return data.path;
      if (!ok || toolName !== "bm_get_downloads" || !Array.isArray(data.downloads)) return [];
      return data.downloads.map(({ savePath }) => savePath).filter((path) => typeof path === "string");
    });
  }

  /** As it stands now: read before then, or written, in this very session since it was last changed. */
  hasSeenFile(path: string, modifiedAt: string, then: string): boolean {
    return this.#read().ownCalls.some(
      ({ toolName, endedAt, seenFiles }) => seenFiles[path] === modifiedAt && (toolName !== "read" || endedAt <= then),
    );
  }

  /** What this very session has read there by then, written and edited. */
  ownCallsOn(path: string, then: string): PastCall[] {
    return this.#read().ownCalls.filter(
      ({ toolName, ok, data, endedAt }) => ok && data.path === path && (toolName !== "read" || endedAt <= then),
    );
  }

  /** What may have written files without being shown, so no command that was refused. This session's own come last. */
  get writingCalls(): PastCall[] {
    const { calls, ownCalls } = this.#read();
    return [...calls, ...ownCalls].filter((call) =>
      call.toolName === "exec" ? call.hasRun && !call.isOurs && !call.isAllowed : writesFile(call),
    );
  }

  /** Though the user had allowed them. */
  writesFailedSince(then: string): PastCall[] {
    return this.#read().ownCalls.filter(
      ({ toolName, isAllowed, ok, endedAt }) => WRITES.includes(toolName) && isAllowed && !ok && endedAt > then,
    );
  }

  /**
   * Files that this session has written, and another one for the same request since. What changed before its last command
   * was told then.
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

  /** On a card that the user has allowed, with this very text. */
  hasShown({ itemKey, itemValue }: ApprovalPreviewItem): boolean {
    return this.#read().calls.some(({ shownItems }) =>
      shownItems.some((it) => it.itemKey === itemKey && it.itemValue === itemValue),
    );
  }

  /** With its port: "localhost:3000" says nothing about the other programs on this computer. */
  hasUserTypedHost({ host }: URL): boolean {
    return this.#typedAddresses().some((typed) => typed.host === host);
  }

  /** Of what goes into a field. Without a text, of what is the agent's idea in any case. */
  originOf(words = ""): Origin {
    return this.#originIf(this.#hasTyped(words));
  }

  /**
   * Of what is kept or done later. "Never refund all" holds "refund all", too, so only a whole sentence counts, and only one
   * that was said to last: "Refund order 7" is done once.
   */
  originOfStatements(statements: string[], names: string[] = []): Origin {
    const isTheirs = statements.every((it) => this.#statements().includes(plainSentence(it)));
    return this.#originIf(statements.length > 0 && isTheirs && names.every((name) => this.#hasTypedEachWord(name)));
  }

  #originIf(isTyped: boolean): Origin {
    if (isTyped) return "typed";
    return this.holdsOutsideText ? "mixed" : "ours";
  }

  /** An address that the model has put together could carry anything that it has read. */
  originOfAddress(address: URL): Origin {
    const { calls } = this.#read();
    if (this.#hasTypedAddress(address)) return "typed";
    if (!this.holdsOutsideText) return "ours";
    if (this.#handedInPlaces().has(withoutScheme(address))) return "found";
    let isOwnIdea = false;
    for (const call of calls) {
      if (call.ok && call.address && withoutScheme(call.address) === withoutScheme(address)) return "found";
      // Reading back what it has written tells the model nothing but its own words.
      isOwnIdea ||= hasWritten(call, address);
      if (!isOwnIdea && this.#findsAddresses(call) && linksIn(call).has(withoutScheme(address))) return "found";
    }
    return "mixed";
  }

  /** Since the user last allowed one, on the address's site. */
  hasFollowedManyLinks(address: URL): boolean {
    const onSite = this.#read().calls.filter((call) => call.address && isOnSameSite(call.address, address));
    const since = onSite.slice(onSite.findLastIndex(({ isAllowed }) => isAllowed) + 1);
    const followed = since.filter((call) => call.hasRun && call.address && !this.#hasTypedAddress(call.address));
    return followed.length >= MOST_LINKS_FOLLOWED;
  }

  #isFromOutside(call: PastCall): boolean {
    return call.hasRun && this.#originOfResult(call) !== "ours";
  }

  #originOfResult({ toolName, isOurs, data }: PastCall): Origin {
    if (isOurs) return "ours";
    const { resultOrigin = "mixed" } = this.known.toolNamed(toolName) ?? {};
    return typeof resultOrigin === "function" ? resultOrigin(data) : resultOrigin;
  }

  /** Of the files, only those that the user attached: any other may be the work of this agent in another session. */
  #findsAddresses(call: PastCall): boolean {
    const { path } = call.data;
    if (!call.ok || this.#originOfResult(call) !== "found") return false;
    return typeof path !== "string" || this.#attachedPaths().includes(realPathOf(path));
  }

  readonly #attachedPaths = once(() =>
    this.#read().requests.flatMap(({ parts }) =>
      parts.flatMap((part) => {
        const path =
          part.type === "reference-ref" && (part.filePath ?? (part.locatorType === "filePath" && part.locator));
        return path ? realPathOf(path) : [];
      }),
    ),
  );

  /** A file has a title that others gave it, a captured board its figures. */
  #bringsAny(request: ChatMessage): boolean {
    const skills = requestedSkillsOf(request);
    return (
      request.parts.some(
        (part) => part.type === "reference-ref" || (part.type === "bi-dashboard-ref" && part.context),
      ) ||
      handedInWith(request)?.some((text) => text.trim() !== "") === true ||
      (skills.length > 0 && !this.known.areOwnSkills(skills))
    );
  }

  /** What the user has said, in each message and answer to a question, and what they have pasted there. */
  readonly #said = once((): TextPiece[][] => {
    const { requests, calls } = this.#read();
    const answers = calls
      .filter(({ toolName }) => toolName === "request_user_waiting")
      .flatMap(({ data }) => data.answers)
      .flatMap((answer) =>
        isPlainObject(answer) && typeof answer.freeText === "string"
          ? [[{ text: answer.freeText, isTyped: !answer.isPasted }]]
          : [],
      );
    return [...requests.map(piecesOf), ...answers];
  });

  /** As whole words, where the language parts them. */
  #hasTyped(words: string): boolean {
    const pattern = new RegExp(`(?<![a-z\\d])${escapeRegExp(words.trim())}(?![a-z\\d])`, "i");
    return words.trim() !== "" && this.#typedTexts().some((text) => pattern.test(text));
  }

  #hasTypedEachWord(name: string): boolean {
    const typed = this.#typedTexts().join("\n").toLowerCase();
    return (name.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? []).every((word) => typed.includes(word));
  }

  readonly #statements = once((): string[] =>
    this.#typedTexts()
      .flatMap((text) => text.split(SENTENCE_ENDS))
      .map((sentence) => sentence.trim())
      .filter((sentence) => INTRODUCTION.test(sentence))
      .flatMap((sentence) => [sentence, sentence.replace(INTRODUCTION, "")])
      .map(plainSentence)
      .filter(Boolean),
  );

  readonly #typedTexts = once((): string[] => this.#said().flatMap(typedIn));
  readonly #handedInTexts = once((): string[] =>
    this.#said().flatMap((pieces) => pieces.flatMap(({ text, isTyped }) => (isTyped ? [] : text))),
  );

  readonly #typedAddresses = once((): URL[] => typedAddressesIn(this.#said().flatMap(textsOfChoice)));
  readonly #typedPlaces = once(() => new Set(this.#typedAddresses().map(withoutScheme)));

  readonly #handedInPlaces = once(() => new Set(addressesIn(this.#handedInTexts()).map(withoutScheme)));

  #hasTypedAddress(address: URL): boolean {
    return this.#typedPlaces().has(withoutScheme(address));
  }
}

const WRITES = ["write", "edit"];
const writesFile = ({ toolName, ok }: PastCall) => ok && WRITES.includes(toolName);

/** Undefined where nobody has typed anything, as in the approval of a plan. */
function handedInWith({ metadata }: ChatMessage): string[] | undefined {
  const texts = check(HandedInTexts, metadata?.handed_in);
  return texts.ok ? texts.value : undefined;
}

function piecesOf(request: ChatMessage): TextPiece[] {
  const handedIn = handedInWith(request);
  const pieces = handedIn ? typedPieces([textOf(request)], handedIn).flat() : [];
  const withoutName = (found: TextPiece[], name: string) =>
    found.map((piece) => ({ ...piece, text: piece.text.replaceAll(name, "\n") }));
  return speakingNamesIn(request).reduce(withoutName, pieces);
}

const typedIn = (pieces: TextPiece[]) => pieces.flatMap(({ text, isTyped }) => (isTyped ? text : []));

/**
 * Whoever pastes nothing but links has chosen these, and any that they type on, though what they say is somebody else's. A
 * mail's link stays its sender's, also where the user has written between its lines.
 */
function textsOfChoice(pieces: TextPiece[]): string[] {
  const isChosen = pieces.every(({ text, isTyped }) => isTyped || holdsOnlyAddresses(text));
  const texts = pieces.map(({ text }) => text);
  return isChosen ? [...texts, texts.join("")] : typedIn(pieces);
}

/** The names of files, boards and skills stand in the text, too. Others may have put a sentence or an address into one. */
function speakingNamesIn({ parts }: ChatMessage): string[] {
  const names = parts.map((part) => {
    if (part.type === "reference-ref") return part.referenceId ?? part.title.replace(/\.[^.]*$/, "");
    if (part.type === "skill-ref") return part.skillId;
    return part.type === "bi-dashboard-ref" ? part.title : "";
  });
  // Behind the "@", a name such as "prices.final" is no address, but one within it is.
  return names.filter((name) => name.split(SENTENCE_ENDS).length > 1 || typedAddressesIn(`@${name}`).length > 0);
}

const plainSentence = (text: string) =>
  text
    .trim()
    .replace(/[.!?。！？]+$/, "")
    .toLowerCase();

/** In whole or in part, or with something added, as a page of results may show it. */
function hasWritten(call: PastCall, address: URL): boolean {
  // Nobody outside hears a sub-agent's task, only what that one tells in its own calls.
  if (NAME_OF_SITE.test(address.href) || call.toolName === "spawn_agent") return false;
  const told = withoutLastSlash(lettersOf(address.pathname + address.search + address.hash));
  const [, ...behindHost] = writtenIn(call).split(lettersOf(address.host));
  return behindHost.some((it) => {
    const word = withoutLastSlash(it.split(" ", 1)[0] ?? "");
    return word.startsWith(told) || (word !== "" && told.startsWith(word));
  });
}

/**
 * Works something out once for each object, none of which changes. Each address is looked for in all that was read and
 * written before it, and a page has hundreds.
 */
function onceFor<Found>(
  heldIn: (call: PastCall) => object,
  find: (call: PastCall) => Found,
): (call: PastCall) => Found {
  const known = new WeakMap<object, Found>();
  return (call) => {
    const held = heldIn(call);
    const found = known.get(held) ?? find(call);
    known.set(held, found);
    return found;
  };
}

const linksIn = onceFor(
  ({ data }) => data,
  ({ data }) => new Set(addressesIn(data).map(withoutScheme)),
);

/** Word by word, each as it stands there and as the address that it becomes. */
const writtenIn = onceFor(
  ({ input }) => Object(input),
  ({ input, address: opened }) => {
    // What is opened may well link to what lies below it. Only what is told to it counts.
    const told = opened && [opened.pathname + opened.search + opened.hash, ...opened.searchParams.values()];
    const written = told ? { ...Object(input), url: told } : input;
    const words = textsIn(written).flatMap((text) => readingsOf(text).flatMap((it) => it.split(/\s+|(?=https?:)/i)));
    return uniq(words)
      .flatMap((word) => [word, ...addressesOf(word)].map(lettersOf))
      .join(" ");
  },
);

/** Search engines offer to open a word without a scheme, too. The scheme decides which port is left out. */
const addressesOf = (word: string) =>
  ["http://", "https://"].map((scheme) => URL.parse(word.replace(/^(https?:\/*)?/i, scheme))?.href ?? "");

/** What pages may make of it. In searched words a "+" is a blank, in others it isn't. */
function readingsOf(text: string): string[] {
  const readings = [text];
  for (let times = 0; times < MOST_DECODINGS; times++) readings.push(decoded(readings[times] ?? ""));
  return uniq(readings.flatMap((it) => [it, it.replaceAll("+", " ")]));
}

/**
 * Pages show words in other spellings, and leave out what stands between the letters, but never what parts a site's name
 * from what is told to it: else "shop.example,lamps" in a table would name a page of that shop.
 */
const lettersOf = (text: string) =>
  decoded(text)
    .normalize("NFKD")
    .toLowerCase()
    .replace(/[^\p{L}\p{N}/?#\\]/gu, "")
    .replace(/[/?#\\]+/g, "/");

const withoutLastSlash = (path: string) => path.replace(/\/$/, "");

const decoded = (text: string) => text.replace(/(?:%[\da-f]{2})+/gi, (codes) => decodeCodes(codes));

function withoutScheme({ href, protocol }: URL): string {
  return href.slice(protocol.length);
}
