import { isEqual, sortBy } from "es-toolkit";
import type { Cookie } from "../../launcher/cookies/cookieDomain.ts";
import { areSame, markOfPlace, marksMissingIn, marksOf } from "./cookieMarks.ts";
import type { CookieOwner, UnsentCookies } from "./UnsentCookies.ts";

export interface BrowserCookiesParts {
  owner: CookieOwner & Pick<UnsentCookies, "id" | "number" | "storeName">;
  /** What the service has: null where it keeps none yet, and nothing when it couldn't be asked. */
  stored?: readonly Cookie[] | null;
  /** From an earlier browser of the store. */
  unsent?: UnsentCookies;
  now(): number;
}

/** The cookies of one store's browser: what it begins with, and what it changes from then on. */
export class BrowserCookies {
  /** What an earlier browser has left, when this one goes on with it. */
  private continued: UnsentCookies | undefined;
  private taken: Cookie[] | undefined;
  private before: Pick<UnsentCookies, "was" | "refused"> | undefined;
  private signedInAt: number | undefined;
  /** Those that show a login page, and somebody has used it. */
  private readonly tabsAtLogin = new Set<number>();

  constructor(private readonly parts: BrowserCookiesParts) {
    // Without the saved cookies, it's up to the person to sign in.
    if (parts.stored === undefined) this.noteSignIn();
  }

  /** Somebody types a password there, or uses a passkey. */
  noteSignIn(): void {
    this.signedInAt = this.parts.now();
  }

  noteUseOfLogin(tabId: number): void {
    this.tabsAtLogin.add(tabId);
  }

  /** Who gets on from a login page has signed in there, by whatever means. */
  noteOtherPage(tabId: number): void {
    if (this.tabsAtLogin.delete(tabId)) this.noteSignIn();
  }

  /** What this browser's changes take the place of. What can't be read yet stays beside them, until it can. */
  get replaced(): UnsentCookies | undefined {
    const { unsent } = this.parts;
    return this.continued ?? (unsent?.isSealed ? undefined : unsent);
  }

  /** Given those of its profile. Without an answer it keeps them. */
  choose(own: readonly Cookie[]): readonly Cookie[] | undefined {
    const { stored, unsent } = this.parts;
    const left = unsent && (unsent.cookies ?? (this.isInProfile(unsent, own) ? own : undefined));
    this.continued = left && unsent;
    this.signedInAt = this.continued?.signedInAt ?? this.signedInAt;
    return left ?? stored ?? undefined;
  }

  /** What the service doesn't know yet, if anything. The first snapshot tells what the browser really took. */
  takeSnapshot(cookies: Cookie[]): UnsentCookies | undefined {
    const { owner, stored, now } = this.parts;
    const { continued } = this;
    this.taken ??= cookies;
    this.before ??= continued ?? compare(this.taken, stored);
    // Where the service has none yet, all is news to it.
    const known = stored === null ? [] : this.taken;
    if (!continued && isEqual(inOrder(cookies), inOrder(known))) return undefined;
    const { was, refused } = this.before;
    const is = marksOf(cookies);
    const hasChanged = !areSame(is, marksOf(this.taken), now());
    const signedInAt = hasChanged ? this.signedInAt : continued?.signedInAt;
    return { ...owner, id: continued?.id ?? owner.id, was, is, signedInAt, refused, cookies };
  }

  /**
   * While the keyring is closed, the profile may still have them. Where they are nowhere else, those suffice that outlast
   * their browser.
   */
  private isInProfile({ is, isSealed }: UnsentCookies, own: readonly Cookie[]): boolean {
    const needed = is.filter(({ expires }) => isSealed || expires);
    const now = this.parts.now();
    return marksMissingIn([], needed, now).length > 0 && marksMissingIn(marksOf(own), needed, now).length === 0;
  }
}

function compare(taken: readonly Cookie[], stored: readonly Cookie[] | null | undefined) {
  // Where the service couldn't be asked, it has to have what the browser has, or something else has happened there.
  const known = marksOf(stored === undefined ? taken : (stored ?? []));
  const places = new Set(taken.map(markOfPlace));
  return {
    was: known.filter(({ place }) => places.has(place)),
    refused: known.filter(({ place }) => !places.has(place)),
  };
}

const inOrder = (cookies: readonly Cookie[]) => sortBy(cookies, [markOfPlace]);
