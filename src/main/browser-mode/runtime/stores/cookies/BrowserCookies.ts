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
  /** Without the rules of the marketplace's login pages, nobody can tell that there was no sign-in. */
  knowsLoginPages: boolean;
}

/** The cookies of one store's browser: what it begins with, and what has to be saved of it. */
export class BrowserCookies {
  /** What an earlier browser has left. The keyring may open while this one runs. */
  private readonly waitsForKeyring: boolean;
  private taken: Cookie[] | undefined;
  private hasNews: boolean;
  private hasSignedIn = false;
  private latest: UnsentCookies | undefined;
  /** Those that show a login page, and somebody has used it. */
  private readonly tabsAtLogin = new Set<number>();

  constructor(private readonly parts: BrowserCookiesParts) {
    this.waitsForKeyring = Boolean(parts.unsent?.sealedCookies);
    this.hasNews = Boolean(parts.unsent) || parts.saved === null;
  }

  /** Somebody types a password there, or uses a passkey. */
  noteSignIn(): void {
    this.hasSignedIn = true;
  }

  noteUseOfLogin(tabId: number): void {
    this.tabsAtLogin.add(tabId);
  }

  /** Who gets on from a login page has signed in there, by whatever means. */
  noteOtherPage(tabId: number): void {
    if (this.tabsAtLogin.delete(tabId)) this.noteSignIn();
  }

  /** With what the browser begins. `own` are those of its profile, which it keeps when this gives none. */
  choose(own: readonly Cookie[]): readonly Cookie[] | undefined {
    const { saved, unsent } = this.parts;
    return unsent?.cookies ?? (unsent && own.length > 0 ? own : saved?.cookies);
  }

  /** What has to be saved now, if it's news. The first snapshot tells what the browser really took. */
  takeSnapshot(cookies: Cookie[]): UnsentCookies | undefined {
    const { owner, saved, unsent, knowsLoginPages } = this.parts;
    this.taken ??= cookies;
    this.hasNews ||= !isEqual(inOrder(cookies), inOrder(this.taken));
    // Only another sign-in takes the place of one that waits for the keyring.
    if (this.waitsForKeyring ? !this.hasSignedIn : !this.hasNews) return undefined;
    const basedOn = unsent ? unsent.basedOn : saved?.updatedAt;
    const givesWay = !this.hasSignedIn && (unsent?.givesWay ?? (knowsLoginPages || saved === undefined));
    const next = { owner, basedOn, givesWay, cookies };
    if (isEqual(next, this.latest)) return undefined;
    this.latest = next;
    return next;
  }
}

const inOrder = (cookies: readonly Cookie[]) => sortBy(cookies, ["domain", "path", "name"]);
