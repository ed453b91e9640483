import { isEqual, sortBy, uniqWith } from "es-toolkit";
import { raceWithTimeout } from "#shared/failures/raceWithTimeout.ts";
import { BrowserManagementError } from "../../../network/management/managementErrors.ts";
import type { Cookie } from "../../launcher/cookies/cookieDomain.ts";
import type { HandBacks } from "../HandBacks.ts";
import type { OpenStore } from "../OpenStore.ts";
import type { StoreParts } from "../StoreParts.ts";
import { BrowserCookies } from "./BrowserCookies.ts";
import { areSame, markOfPlace, marksMissingIn, marksOf } from "./cookieMarks.ts";
import type { CookieOwner, UnsentCookies } from "./UnsentCookies.ts";

const FIRST_RETRY_MS = 10_000;
const LAST_RETRY_MS = 600_000;
/** A launch goes on without the answer of somebody who isn't there. */
const ANSWER_MS = 30_000;

export interface StoreCookiesParts
  extends Pick<StoreParts, "management" | "unsentCookies" | "askForNewestSignIn" | "getAppContext" | "states" | "now"> {
  handBacks: HandBacks;
  isOpen(storeId: string): boolean;
}

/**
 * Carries a store's sign-in between its browser and the service, which gets it only when the browser has changed it.
 * Until it has arrived it is kept, through a crash as well.
 */
export class StoreCookies {
  private retryMs = FIRST_RETRY_MS;
  private retry: NodeJS.Timeout | undefined;
  private readonly questions = new Map<string, ReturnType<StoreParts["askForNewestSignIn"]>>();

  constructor(private readonly parts: StoreCookiesParts) {}

  /** Rejects when the service doesn't say what it has. */
  async fetch(store: OpenStore): Promise<void> {
    const { storeId, session } = store;
    const unsent = await this.findUnsent(ownerOf(store));
    await raceWithTimeout(() => this.sendInOrder(unsent), ANSWER_MS);
    const { stored } = await this.read(storeId, session.envId);
    await this.begin(store, stored);
  }

  /** For a launch that goes on although the service hasn't said what it has. */
  async begin(store: OpenStore, stored?: Cookie[] | null): Promise<void> {
    const { storeId, info, lifecycle } = store;
    const waiting = await this.findUnsent(ownerOf(store));
    const number = (waiting.at(-1)?.number ?? 0) + 1;
    store.cookies = new BrowserCookies({
      owner: { ...ownerOf(store), id: lifecycle.lifecycleId, number, storeId, storeName: info.storeName },
      stored,
      // Rather what can be read than what waits for the keyring.
      unsent: waiting.findLast(({ cookies }) => cookies) ?? waiting.at(-1),
      now: this.parts.now,
    });
  }

  /** Given those of its profile, says what the browser begins with. */
  choose(store: OpenStore, own: readonly Cookie[]): readonly Cookie[] | undefined {
    const chosen = store.cookies?.choose(own);
    store.unsentCookies = store.cookies?.replaced;
    return chosen;
  }

  /** While the browser runs: should we be killed, this is what is left of its sign-in. */
  keep(store: OpenStore, cookies: Cookie[]): UnsentCookies | undefined {
    const unsent = store.cookies?.takeSnapshot(cookies);
    const last = store.unsentCookies;
    if (isEqual(unsent, last)) return last;
    if (last && last.id !== unsent?.id) void this.parts.unsentCookies.remove(last);
    if (unsent) void this.parts.unsentCookies.keep(unsent);
    store.unsentCookies = unsent;
    return unsent;
  }

  /** After the browser has ended. What doesn't arrive is sent later. */
  async deliver(store: OpenStore, cookies: Cookie[]): Promise<void> {
    const unsent = this.keep(store, cookies);
    if (!unsent) return;
    if (this.parts.getAppContext()?.companyId !== unsent.companyId) return this.retryLater();
    await this.send(unsent).catch(() => this.retryLater());
  }

  /** What earlier closes and runs couldn't. */
  async deliverKept(): Promise<void> {
    const { unsentCookies, getAppContext, handBacks, isOpen } = this.parts;
    // What only the browser's profile still has waits for the next launch.
    const waiting = (await unsentCookies.list()).filter(
      ({ storeId, cookies, isSealed }) => !isOpen(storeId) && (cookies || isSealed),
    );
    const sendable = waiting.filter(({ companyId, cookies }) => cookies && companyId === getAppContext()?.companyId);
    const sends = uniqWith(sendable, (one, other) => isEqual(ownerOfUnsent(one), ownerOfUnsent(other))).map(
      (unsent) => {
        const send = this.findUnsent(ownerOfUnsent(unsent)).then((all) => this.sendInOrder(all));
        handBacks.add(unsent.storeId, send);
        return send;
      },
    );
    const outcomes = await Promise.allSettled(sends);
    const hasFailed = outcomes.some(({ status }) => status === "rejected");
    if (hasFailed || sendable.length < waiting.length) this.retryLater();
  }

  /** Without a store: those of all the company's. */
  async forget(companyId: string, storeId?: string): Promise<void> {
    const { unsentCookies } = this.parts;
    const forgotten = (await unsentCookies.list()).filter(
      (unsent) => unsent.companyId === companyId && unsent.storeId === (storeId ?? unsent.storeId),
    );
    await Promise.all(forgotten.map((unsent) => unsentCookies.remove(unsent)));
  }

  /** The latest browser's at the end. */
  private async findUnsent(owner: CookieOwner): Promise<UnsentCookies[]> {
    const own = (await this.parts.unsentCookies.list()).filter((unsent) => isEqual(ownerOfUnsent(unsent), owner));
    return sortBy(own, ["number"]);
  }

  private async sendInOrder(unsent: UnsentCookies[]): Promise<void> {
    for (const each of unsent) if (each.cookies) await this.send(each);
  }

  /** What the service has, as if it went by this computer's clock. `ahead` is how much that is fast, in seconds. */
  private async read(...asked: Parameters<StoreParts["management"]["fetchStoreCookies"]>) {
    const { management, now } = this.parts;
    const answer = await management.fetchStoreCookies(...asked);
    // In whole minutes, since an answer takes its time.
    const ahead = answer ? Math.round((now() - answer.time) / 60_000) * 60 : 0;
    return { stored: answer && expiringLater(answer.cookies, ahead), ahead };
  }

  /**
   * A store's cookies are one sign-in, of which halves would sign nobody in. So the side that has changed them wins with
   * all of them. Where both have, the service's stay, unless the person may have signed in here, and then says which.
   */
  private async send(unsent: UnsentCookies): Promise<void> {
    const { management, unsentCookies, now } = this.parts;
    const { storeId, envId, companyId, cookies } = unsent;
    const underItsCompany = { getCompanyId: () => companyId };
    if (!cookies) throw new Error("The keyring is closed");
    const answer = await this.read(storeId, envId, underItsCompany);
    const stored = answer.stored ?? [];
    // What the browser never had isn't its to take away, unless somebody has changed it since.
    const theirs = marksMissingIn(unsent.refused, marksOf(stored), now());
    if (answer.stored && !areSame(theirs, unsent.was, now()) && !areSame(theirs, unsent.is, now())) {
      const newest = unsent.signedInAt ? await this.ask(unsent, unsent.signedInAt) : "service";
      // A launch that didn't wait for the answer goes on from there.
      if (!(await unsentCookies.list()).includes(unsent)) return;
      if (newest === "service") return unsentCookies.remove(unsent);
      // Kept, so that nobody is asked again unless the service's sign-in changes once more.
      unsent.was = theirs;
      await unsentCookies.keep(unsent);
      return this.send(unsent);
    }

    const ours = new Set(cookies.map(markOfPlace));
    const neverHad = new Set(marksMissingIn(theirs, marksOf(stored), now()).map(({ place }) => place));
    const left = stored.filter((cookie) => neverHad.has(markOfPlace(cookie)) && !ours.has(markOfPlace(cookie)));
    const sent = expiringLater([...left, ...cookies], -answer.ahead);
    await management.uploadStoreCookies(storeId, envId, sent, underItsCompany).catch((error) => {
      const isStoreGone = error instanceof BrowserManagementError && error.status === 404;
      if (!isStoreGone) throw error;
    });
    this.retryMs = FIRST_RETRY_MS;
    if ((await unsentCookies.list()).includes(unsent)) await unsentCookies.remove(unsent);
  }

  /** One question for each sign-in. A quit would close its box, which mustn't count as an answer. */
  private async ask({ id, storeName }: UnsentCookies, signedInAt: number): Promise<"here" | "service"> {
    const { askForNewestSignIn, states } = this.parts;
    const refuseWhileLeaving = () => {
      if (states.areLaunchesBlocked()) throw new Error("Nobody can be asked while the browsers are being closed");
    };
    refuseWhileLeaving();
    const signIn = `${id} ${signedInAt}`;
    const question = this.questions.get(signIn) ?? askForNewestSignIn(storeName, signedInAt);
    this.questions.set(signIn, question);
    const answer = await question.finally(() => this.questions.delete(signIn));
    refuseWhileLeaving();
    return answer;
  }

  private retryLater(): void {
    clearTimeout(this.retry);
    this.retry = setTimeout(() => void this.deliverKept(), this.retryMs).unref();
    this.retryMs = Math.min(this.retryMs * 2, LAST_RETRY_MS);
  }
}

function ownerOf({ storeId, session }: OpenStore): CookieOwner {
  return { storeId, companyId: session.companyId, envId: session.envId };
}

const ownerOfUnsent = ({ storeId, companyId, envId }: UnsentCookies): CookieOwner => ({ storeId, companyId, envId });

function expiringLater(cookies: readonly { expires?: unknown }[], seconds: number): Cookie[] {
  return cookies.map((cookie) => {
    const { expires } = cookie;
    return { ...cookie, ...(typeof expires === "number" && expires > 0 && { expires: expires + seconds }) };
  });
}
