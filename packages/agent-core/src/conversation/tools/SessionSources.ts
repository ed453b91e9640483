import { type ChatMessage, check, isPlainObject, type PickedSkill } from "@korvane/protocol";
import { escapeRegExp, once, sortBy } from "es-toolkit";
import { textOf } from "../../ground/model/messageText.ts";
import type { CompanyStore } from "../../ground/store/CompanyStore.ts";
import type { Session } from "../../ground/store/Session.ts";
import type { Turn } from "../../ground/store/Turn.ts";
import { HandedInTexts, requestedSkillsOf } from "../requests/userMessages.ts";
import { addressesIn, typedAddressesIn } from "./addressesIn.ts";
import { isOnSameSite } from "./isOnSameSite.ts";
import { type PastCall, pastCallsIn } from "./pastCalls.ts";
import { realPathOf } from "./realPathOf.ts";

/** Each link that is followed can tell its site one letter of what the model has read. */
const MOST_LINKS_FOLLOWED = 5;

/** Whose words a tool's results are. One that says nothing brings text from outside. */
export interface AnswerSource {
  /**
   * They hold only our own words and the user's. Any others may give the model orders: from then on some calls need
   * approval that otherwise don't.
   */
  speaksForUs?: boolean | ((data: Record<string, unknown>) => boolean);
  /** The addresses in them come from outside, and may be opened. */
  findsAddresses?: boolean;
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
    const mainId = this.session.parent?.sessionId ?? this.session.id;
    const messagesOf = (id: string) => this.known.messagesOf(this.store.turns.lastOf(id), id);
    const main = messagesOf(mainId);
    // A sub-agent's prompt is the model's word.
    const requests = main.filter(({ role }) => role === "user");
    const all = [...this.store.sessions.childrenOf(mainId).flatMap(({ id }) => messagesOf(id)), ...main];
    const isTask = this.store.sessions.find(mainId)?.channel === "cron";
    return { requests, calls: sortBy(pastCallsIn(all), ["startedAt"]), isTask };
  });

  constructor(
    private readonly store: CompanyStore,
    private readonly session: Session,
    private readonly known: KnownSources,
  ) {}

  /** Text that neither the user nor we wrote. Whatever isn't known to be ours counts as such. */
  get holdsOutsideText(): boolean {
    const { requests, calls } = this.#read();
    return calls.some((call) => call.hasRun && !this.#isOurs(call)) || requests.some((it) => this.#bringsAny(it));
  }

  /** The files that this session's browser calls have downloaded. */
  get downloadedPaths(): string[] {
    return this.#read().calls.flatMap(({ toolName, ok, data }) => {
      if (!ok || toolName !== "bm_get_downloads" || !Array.isArray(data.downloads)) return [];
      return data.downloads.map(({ savePath }) => savePath).filter((path) => typeof path === "string");
    });
  }

  /** With its port: "localhost:3000" says nothing about the other programs on this computer. */
  hasUserTypedHost({ host }: URL): boolean {
    return this.#typedAddresses().some((typed) => typed.host === host);
  }

  /** As whole words, where the language parts them. */
  hasUserTyped(words: string): boolean {
    const pattern = new RegExp(`(?<![a-z\\d])${escapeRegExp(words.trim())}(?![a-z\\d])`, "i");
    return words.trim() !== "" && this.#typedTexts().some((text) => pattern.test(text));
  }

  /** An address that the model has put together could carry anything that it has read. */
  isNamed(address: URL): boolean {
    const { calls } = this.#read();
    if (isAmong(this.#addressesOfRequests(), address)) return true;
    let isOwnIdea = false;
    for (const call of calls) {
      if (call.ok && call.address && isAmong([call.address], address)) return true;
      // Reading back what it has written tells the model nothing but its own words.
      isOwnIdea ||= isAmong(addressesIn(call.input), address);
      if (!isOwnIdea && this.#findsAddresses(call) && isAmong(addressesIn(call.data), address)) return true;
    }
    return false;
  }

  /** Since the user last allowed one, on the address's site. */
  hasFollowedManyLinks(address: URL): boolean {
    const typed = this.#typedAddresses();
    if (isAmong(typed, address)) return false;
    const onSite = this.#read().calls.filter((call) => call.address && isOnSameSite(call.address, address));
    const since = onSite.slice(onSite.findLastIndex(({ isAllowed }) => isAllowed) + 1);
    const followed = since.filter((call) => call.hasRun && call.address && !isAmong(typed, call.address));
    return followed.length >= MOST_LINKS_FOLLOWED;
  }

  #isOurs({ toolName, ok, data }: PastCall): boolean {
    const { speaksForUs = false } = this.known.toolNamed(toolName) ?? {};
    return typeof speaksForUs === "function" ? !ok || speaksForUs(data) : speaksForUs;
  }

  /** Of the files, only those that the user attached: any other may be the work of this agent in another session. */
  #findsAddresses({ ok, toolName, data }: PastCall): boolean {
    if (!ok || !this.known.toolNamed(toolName)?.findsAddresses) return false;
    return typeof data.path !== "string" || this.#attachedPaths().includes(realPathOf(data.path));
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

  /** What the user has answered to questions. */
  readonly #typedAnswers = once((): string[] =>
    this.#read()
      .calls.filter(({ toolName }) => toolName === "request_user_waiting")
      .flatMap(({ data }) => data.answers)
      .flatMap((answer) => (isPlainObject(answer) && typeof answer.freeText === "string" ? answer.freeText : [])),
  );

  /** Leaves out messages that hold anything else. */
  #typedTexts(): string[] {
    const typed = this.#read().requests.filter((request) => handedInWith(request)?.length === 0);
    return [...typed.map(textOf), ...this.#typedAnswers()];
  }

  readonly #typedAddresses = once((): URL[] => {
    const { requests } = this.#read();
    const typed = requests.flatMap((request) => {
      const handedIn = handedInWith(request);
      if (!handedIn) return [];
      const others = typedAddressesIn(handedIn);
      return typedAddressesIn(textOf(request)).filter(({ host }) => !others.some((it) => it.host === host));
    });
    return [...typed, ...typedAddressesIn(this.#typedAnswers())];
  });

  /** Nobody is there to be asked when a task runs, and its text was seen by whoever made or allowed it. */
  #addressesOfRequests(): URL[] {
    const { requests, isTask } = this.#read();
    const tasks = requests.filter((request) => isTask && !handedInWith(request));
    return [...this.#typedAddresses(), ...typedAddressesIn(tasks.map(textOf))];
  }
}

/** Undefined where nobody has typed anything, as in a task's request. */
function handedInWith({ metadata }: ChatMessage): string[] | undefined {
  const texts = check(HandedInTexts, metadata?.handed_in);
  return texts.ok ? texts.value : undefined;
}

function isAmong(addresses: URL[], { href, protocol }: URL): boolean {
  return addresses.some((it) => it.href.slice(it.protocol.length) === href.slice(protocol.length));
}
