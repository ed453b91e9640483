import type { Cookie } from "../../launcher/cookies/cookieDomain.ts";
import { applyChanges, areDisputed, followCookies } from "./cookieChanges.ts";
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
  mayHaveSignedIn: boolean;
  private changesIn: ReturnType<typeof followCookies> | undefined;

  constructor(private readonly parts: BrowserCookiesParts) {
    // Without the saved cookies, it's up to the person to sign in.
    this.mayHaveSignedIn = parts.stored === undefined || Boolean(parts.unsent?.mayHaveSignedIn);
  }

  /** Given those of its profile. Without an answer it keeps them. */
  choose(own: readonly Cookie[]): readonly Cookie[] | undefined {
    const { stored, unsent } = this.parts;
    if (!unsent) return stored ?? undefined;
    // While the keyring is closed, the profile still has what was changed.
    const cookies = [...own, ...(unsent.cookies ?? [])];
    // A question that nobody has answered yet leaves everybody with what they had.
    const goesOn = !stored || (unsent.mayHaveSignedIn && areDisputed(stored, unsent));
    return applyChanges(stored ?? own, { ...unsent, cookies }, goesOn ? "here" : "service");
  }

  /** The first snapshot tells what the browser took, and has no changes but those that an earlier one had left. */
  takeSnapshot(cookies: readonly Cookie[]): UnsentCookies {
    const { stored, unsent, ...owner } = this.parts;
    this.changesIn ??= followCookies({
      taken: cookies,
      stored: stored === undefined ? cookies : (stored ?? []),
      unsent: unsent?.changes ?? [],
    });
    return { ...owner, ...this.changesIn(cookies), mayHaveSignedIn: this.mayHaveSignedIn };
  }
}
