import { isEqual, sortBy } from "es-toolkit";
import type { Cookie } from "../../launcher/cookies/cookieDomain.ts";
import { markOfPlace, markOfValues } from "./cookieMarks.ts";
import type { CookieOwner, UnsentCookies } from "./UnsentCookies.ts";

export interface BrowserCookiesParts extends CookieOwner {
  storeName: string;
  /** What the service has: null where it keeps none yet, and nothing when it couldn't be asked. */
  stored?: readonly Cookie[] | null;
  /** From an earlier browser of the store. */
  unsent?: UnsentCookies;
}

/** The cookies of one store's browser: what it begins with, and what it changes from then on. */
export class BrowserCookies {
  /** What an earlier browser has left, when this one goes on with it. */
  private continued: UnsentCookies | undefined;
  private taken: readonly Cookie[] | undefined;
  private before: Pick<UnsentCookies, "was" | "refused"> | undefined;

  private mayHaveSignedIn: boolean;

  constructor(private readonly parts: BrowserCookiesParts) {
    // Without the saved cookies, it's up to the person to sign in.
    this.mayHaveSignedIn = parts.stored === undefined;
  }

  /** Somebody types a password there, or uses a passkey. */
  noteSignIn(): void {
    this.mayHaveSignedIn = true;
  }

  /** Given those of its profile. Without an answer it keeps them. */
  choose(own: readonly Cookie[]): readonly Cookie[] | undefined {
    const { stored, unsent } = this.parts;
    // While the keyring is closed, the profile still has what was changed.
    const left = unsent?.cookies ?? (unsent?.is === markOfValues(own) ? own : undefined);
    this.continued = left && unsent;
    return left ?? stored ?? undefined;
  }

  /** What the service doesn't know yet, if anything. The first snapshot tells what the browser really took. */
  takeSnapshot(cookies: Cookie[]): UnsentCookies | undefined {
    const { stored, unsent: _, ...owner } = this.parts;
    const { continued } = this;
    this.taken ??= cookies;
    this.before ??= continued ?? compare(this.taken, stored);
    if (!continued && isEqual(inOrder(cookies), inOrder(this.taken))) return undefined;
    const { was, refused } = this.before;
    const is = markOfValues(cookies);
    const isNewSignIn = continued?.isNewSignIn || (this.mayHaveSignedIn && is !== markOfValues(this.taken));
    return { ...owner, was, is, isNewSignIn, refused, cookies };
  }
}

function compare(taken: readonly Cookie[], stored: readonly Cookie[] | null | undefined) {
  const places = new Set(taken.map(markOfPlace));
  const refused = (stored ?? []).map(markOfPlace).filter((place) => !places.has(place));
  // Where the service couldn't be asked, it has to have what the browser has, or something else has happened there.
  return { was: markOfValues(stored === undefined ? taken : (stored ?? [])), refused };
}

const inOrder = (cookies: readonly Cookie[]) => sortBy(cookies, [markOfPlace]);
