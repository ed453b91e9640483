import { isEqual } from "es-toolkit";
import type { Cookie } from "../../launcher/cookies/cookieDomain.ts";
import type { HandBacks } from "../HandBacks.ts";
import type { OpenStore } from "../OpenStore.ts";
import type { StoreParts } from "../StoreParts.ts";
import type { CookieOwner, CookieSnapshot } from "./CookieSnapshot.ts";
import { settleCookies } from "./settleCookies.ts";

const FIRST_RETRY_MS = 10_000;
const LAST_RETRY_MS = 600_000;

/** What a browser begins with. Without a list, it keeps those of its profile. */
export interface LaunchCookies {
  list?: readonly object[];
  /** Whether these are all that the store has. */
  areComplete: boolean;
  basedOn: string | null;
}

export interface StoreCookiesParts
  extends Pick<StoreParts, "management" | "cookieSnapshots" | "getAppContext" | "now"> {
  handBacks: HandBacks;
  isOpen(storeId: string): boolean;
}

/**
 * Carries a store's sign-in between its browser and the service. What the service hasn't taken yet is kept, through a
 * crash as well, and sent once it can be.
 */
export class StoreCookies {
  private retryMs = FIRST_RETRY_MS;
  private retry: NodeJS.Timeout | undefined;

  constructor(private readonly parts: StoreCookiesParts) {}

  /** Rejects when the service doesn't say what it has. */
  async fetch(store: OpenStore): Promise<LaunchCookies> {
    const { management, cookieSnapshots } = this.parts;
    const owner = ownerOf(store);
    const stored = await management.fetchStoreCookies(owner.storeId, owner.envId);
    const fetched = { list: stored?.cookies, areComplete: true, basedOn: stored?.updatedAt ?? null };
    const snapshot = await cookieSnapshots.find(owner);
    if (!snapshot) return fetched;
    const newest = settleCookies(stored, snapshot);
    await this.settle(snapshot, newest).catch(() => {});
    return newest ? { ...fetched, list: newest } : fetched;
  }

  /** For a launch that goes on although the service hasn't said what it has. */
  async findKept(store: OpenStore): Promise<LaunchCookies> {
    const snapshot = await this.parts.cookieSnapshots.find(ownerOf(store));
    if (!snapshot) return { areComplete: false, basedOn: null };
    return { list: snapshot.cookies, areComplete: !snapshot.isPartial, basedOn: snapshot.basedOn };
  }

  /** While the browser runs: should we be killed, this is what is left of its sign-in. */
  keep(store: OpenStore, cookies: Cookie[]): CookieSnapshot | undefined {
    const isPartial = !store.hasStoredCookies;
    // An empty list signs the store out for everybody, so it must be the person's doing.
    if (isPartial && cookies.length === 0) return undefined;
    const last = store.lastCookies;
    if (last?.isPartial === isPartial && isEqual(last.cookies, cookies)) return last;
    const { cookiesBasedOn: basedOn } = store;
    store.lastCookies = { ...ownerOf(store), cookies, basedOn, isPartial, takenAt: this.parts.now() };
    void this.parts.cookieSnapshots.keep(store.lastCookies);
    return store.lastCookies;
  }

  /** After the browser has ended. What doesn't arrive is sent later. */
  async deliver(store: OpenStore, cookies: Cookie[]): Promise<void> {
    const snapshot = this.keep(store, cookies);
    if (!snapshot) return;
    if (this.parts.getAppContext()?.companyId !== snapshot.companyId) return this.retryLater();
    await (snapshot.isPartial ? this.send(snapshot) : this.settle(snapshot, cookies)).catch(() => this.retryLater());
  }

  /** What earlier closes and runs couldn't. */
  async deliverKept(): Promise<void> {
    const { cookieSnapshots, getAppContext, handBacks, isOpen } = this.parts;
    const waiting = (await cookieSnapshots.list()).filter(({ storeId }) => !isOpen(storeId));
    const sendable = waiting.filter(({ companyId }) => companyId === getAppContext()?.companyId);
    const sends = sendable.map((snapshot) => {
      const send = this.send(snapshot);
      handBacks.add(snapshot.storeId, send);
      return send;
    });
    const outcomes = await Promise.allSettled(sends);
    const hasFailed = outcomes.some(({ status }) => status === "rejected");
    if (hasFailed || sendable.length < waiting.length) this.retryLater();
  }

  /** Without a store: those of all the company's. */
  async forget(companyId: string, storeId?: string): Promise<void> {
    const { cookieSnapshots } = this.parts;
    const forgotten = (await cookieSnapshots.list()).filter(
      (snapshot) => snapshot.companyId === companyId && snapshot.storeId === (storeId ?? snapshot.storeId),
    );
    await Promise.all(forgotten.map((snapshot) => cookieSnapshots.remove(snapshot)));
  }

  private async send(snapshot: CookieSnapshot): Promise<void> {
    const { storeId, envId, companyId } = snapshot;
    const underItsCompany = { getCompanyId: () => companyId };
    const stored = await this.parts.management.fetchStoreCookies(storeId, envId, underItsCompany);
    await this.settle(snapshot, settleCookies(stored, snapshot));
  }

  /** Forgets the snapshot once the service has what is newest. */
  private async settle(snapshot: CookieSnapshot, newest: readonly object[] | undefined): Promise<void> {
    const { management, cookieSnapshots } = this.parts;
    const { storeId, envId, companyId } = snapshot;
    if (newest) await management.uploadStoreCookies(storeId, envId, newest, { getCompanyId: () => companyId });
    this.retryMs = FIRST_RETRY_MS;
    // A launch that didn't wait for this may have kept a later one.
    if ((await cookieSnapshots.find(snapshot)) === snapshot) await cookieSnapshots.remove(snapshot);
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
