import { isEqual } from "es-toolkit";
import { BrowserManagementError } from "../../../network/management/managementErrors.ts";
import type { StoredCookies } from "../../../network/management/storeCookies.ts";
import type { Cookie } from "../../launcher/cookies/cookieDomain.ts";
import type { HandBacks } from "../HandBacks.ts";
import type { OpenStore } from "../OpenStore.ts";
import type { StoreParts } from "../StoreParts.ts";
import { BrowserCookies } from "./BrowserCookies.ts";
import type { CookieOwner, UnsentCookies } from "./UnsentCookies.ts";

export interface StoreCookiesParts extends Pick<StoreParts, "management" | "unsentCookies" | "getAppContext"> {
  handBacks: HandBacks;
  isOpen(storeId: string): boolean;
}

/**
 * Carries a store's sign-in between its browser and the service. Until it has arrived there it is kept, through a crash
 * as well.
 */
export class StoreCookies {
  constructor(private readonly parts: StoreCookiesParts) {}

  /** Rejects when the service doesn't say what it has. */
  async fetch(store: OpenStore): Promise<void> {
    const { storeId, session } = store;
    await this.begin(store, await this.parts.management.fetchStoreCookies(storeId, session.envId));
  }

  /** Without `saved` for a launch that goes on although the service hasn't said what it has. */
  async begin(store: OpenStore, saved?: StoredCookies | null): Promise<void> {
    const owner = ownerOf(store);
    const unsent = await this.find(owner);
    store.cookies = new BrowserCookies({ owner, saved, unsent, knowsLoginPages: store.rulePack !== null });
  }

  /** While the browser runs: should we be killed, this is what is left of its sign-in. */
  keep(store: OpenStore, cookies: Cookie[]): void {
    const unsent = store.cookies?.takeSnapshot(cookies);
    if (unsent) void this.parts.unsentCookies.keep(unsent);
  }

  /** After the browser has ended. */
  deliver(store: OpenStore, cookies: Cookie[]): void {
    this.keep(store, cookies);
    this.handBack(ownerOf(store));
  }

  /** What earlier runs couldn't. */
  async deliverKept(): Promise<void> {
    for (const { owner } of await this.parts.unsentCookies.list()) this.handBack(owner);
  }

  /** Without a store: those of all the company's. */
  async forget(companyId: string, storeId?: string): Promise<void> {
    const { unsentCookies } = this.parts;
    const forgotten = (await unsentCookies.list()).filter(
      ({ owner }) => owner.companyId === companyId && owner.storeId === (storeId ?? owner.storeId),
    );
    await Promise.all(forgotten.map((unsent) => unsentCookies.remove(unsent)));
  }

  private async find(owner: CookieOwner): Promise<UnsentCookies | undefined> {
    return (await this.parts.unsentCookies.list()).find((unsent) => isEqual(unsent.owner, owner));
  }

  private handBack(owner: CookieOwner): void {
    this.parts.handBacks.add(owner.storeId, () => this.send(owner));
  }

  /**
   * The last to close saves their sign-in. Only who isn't signed in gives way, if somebody else has saved theirs since.
   * Either is saved whole, since halves would sign nobody in.
   */
  private async send(owner: CookieOwner): Promise<void> {
    const { management, unsentCookies, getAppContext, isOpen } = this.parts;
    const { storeId, envId, companyId } = owner;
    const unsent = await this.find(owner);
    // What only the browser's profile still has waits for the next launch.
    if (!unsent?.cookies && !unsent?.sealedCookies) return;
    const { cookies, basedOn, givesWay } = unsent;
    if (!cookies || isOpen(storeId) || getAppContext()?.companyId !== companyId) throw new Error("It isn't time yet");
    const underItsCompany = { getCompanyId: () => companyId };
    try {
      const saved = givesWay && (await management.fetchStoreCookies(storeId, envId, underItsCompany));
      if (!saved || saved.updatedAt === basedOn)
        await management.uploadStoreCookies(storeId, envId, cookies, underItsCompany);
    } catch (error) {
      const isStoreLost = error instanceof BrowserManagementError && [403, 404].includes(error.status ?? 0);
      if (!isStoreLost) throw error;
    }
    await unsentCookies.remove(unsent);
  }
}

function ownerOf({ storeId, session }: OpenStore): CookieOwner {
  return { storeId, companyId: session.companyId, envId: session.envId };
}
