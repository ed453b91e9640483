import { isEqual, sortBy } from "es-toolkit";
import type { StoredCookies } from "../../../network/management/storeCookies.ts";
import type { Cookie } from "../../launcher/cookies/cookieDomain.ts";
import type { CookieOwner, UnsentCookies } from "./UnsentCookies.ts";

export interface BrowserCookiesParts {
  owner: CookieOwner;
  /** By the service: null where it has none yet, and nothing when it was out of reach. */
  saved?: StoredCookies | null;
  /** From an earlier browser of the store. */
  unsent?: UnsentCookies;
  /** Without the rules of the marketplace's login pages nobody can tell who is signed in. */
  knowsLoginPages: boolean;
}

/** The cookies of one store's browser: what it begins with, and what has to be saved of it. */
export class BrowserCookies {
  /** What an earlier browser has left. The keyring may open while this one runs. */
  private readonly waitsForKeyring: boolean;
  private taken: Cookie[] | undefined;
  private hasNews: boolean;
  /** To what somebody else has saved meanwhile, unless the store is signed in here. */
  private givesWay: boolean;
  private latest: UnsentCookies | undefined;
  /** Each tab that has shown a login page, and whether it still does. */
  private readonly isAtLogin = new Map<string, boolean>();

  constructor(private readonly parts: BrowserCookiesParts) {
    const { saved, unsent, knowsLoginPages } = parts;
    this.waitsForKeyring = Boolean(unsent?.sealedCookies);
    this.hasNews = Boolean(unsent) || saved === null;
    const isContinued = unsent && !this.waitsForKeyring;
    this.givesWay = isContinued ? unsent.givesWay : knowsLoginPages || saved === undefined;
  }

  /**
   * Signed in is whom a login page has let through, until one is shown again. One that merely stays open says nothing.
   * Gives true if the page itself has to be asked. Once somebody is signed in, only tabs that have shown a login page
   * are: in others, passwords are typed for something else.
   */
  notePage(pageId: string, isLogin: boolean): boolean {
    if (isLogin !== Boolean(this.isAtLogin.get(pageId))) {
      this.isAtLogin.set(pageId, isLogin);
      this.givesWay = isLogin;
    }
    return !isLogin && (this.givesWay || this.isAtLogin.has(pageId));
  }

  /** With what the browser begins. `own` are those of its profile, which it keeps when this gives none. */
  choose(own: readonly Cookie[]): readonly Cookie[] | undefined {
    const { saved, unsent } = this.parts;
    return unsent?.cookies ?? (unsent && own.length > 0 ? own : saved?.cookies);
  }

  /** What has to be saved now, if it's news. The first snapshot tells what the browser really took. */
  takeSnapshot(cookies: Cookie[]): UnsentCookies | undefined {
    const { owner, saved, unsent } = this.parts;
    this.taken ??= cookies;
    this.hasNews ||= !isEqual(inOrder(cookies), inOrder(this.taken));
    // Only another sign-in takes the place of one that waits for the keyring.
    if (this.waitsForKeyring ? this.givesWay : !this.hasNews) return undefined;
    const basedOn = unsent ? unsent.basedOn : saved?.updatedAt;
    const next = { owner, basedOn, givesWay: this.givesWay, cookies };
    if (isEqual(next, this.latest)) return undefined;
    this.latest = next;
    return next;
  }
}

const inOrder = (cookies: readonly Cookie[]) => sortBy(cookies, ["domain", "path", "name"]);
