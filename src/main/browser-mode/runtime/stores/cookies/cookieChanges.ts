import { createHash } from "node:crypto";
import { isEqual } from "es-toolkit";
import { type Cookie, hostOfCookie } from "../../launcher/cookies/cookieDomain.ts";
import type { CookieChange, UnsentCookies } from "./UnsentCookies.ts";

type Changes = Pick<UnsentCookies, "changes" | "cookies">;

export interface CookieStart {
  /** What the browser really took. */
  taken: readonly Cookie[];
  /** What the service had then. */
  stored: readonly Cookie[];
  /** What an earlier browser of the store had changed and the service still doesn't know. */
  unsent: readonly CookieChange[];
}

/** Tells at any later moment what the browser has changed. What it never had, it can't have taken away. */
export function followCookies({ taken, stored, unsent }: CookieStart): (cookies: readonly Cookie[]) => Changes {
  const [start, before] = [byPlace(taken), byPlace(stored)];
  const lasting = new Map(
    unsent.filter(({ place, is }) => valueMark(start.get(place)) === is).map((change) => [change.place, change]),
  );
  return (cookies) => {
    const now = byPlace(cookies);
    const places = [...new Set([...start.keys(), ...now.keys(), ...lasting.keys()])];
    const changed = places.filter((place) => {
      const known = before.has(place) ? start.get(place) : undefined;
      return lasting.has(place) || !isEqual(now.get(place), known);
    });
    return {
      changes: changed.map((place) => ({
        place,
        was: lasting.has(place) ? lasting.get(place)?.was : valueMark(before.get(place)),
        is: valueMark(now.get(place)),
      })),
      cookies: [...cookies],
    };
  };
}

/** Whether somebody else has changed one of the same cookies. */
export function areDisputed(stored: readonly Cookie[], { changes }: Changes): boolean {
  const theirs = byPlace(stored);
  return changes.some((change) => isDisputed(theirs, change));
}

/**
 * The stored cookies with the changes on top. Is the sign-in here the newest, the browser's other cookies come along:
 * half of one and half of another would sign nobody in.
 */
export function applyChanges(
  stored: readonly Cookie[],
  { changes, cookies = [] }: Changes,
  newest: "here" | "service",
): Cookie[] {
  const [theirs, ours] = [byPlace(stored), byPlace(cookies)];
  const result = new Map(newest === "here" ? [...theirs, ...ours] : theirs);
  for (const change of changes) {
    const { place, is } = change;
    if (newest === "service" && isDisputed(theirs, change)) continue;
    const cookie = ours.get(place);
    if (!is) result.delete(place);
    else if (cookie && valueMark(cookie) === is) result.set(place, cookie);
  }
  return [...result.values()];
}

function isDisputed(stored: Map<string, Cookie>, { place, was, is }: CookieChange): boolean {
  const theirs = valueMark(stored.get(place));
  return theirs !== was && theirs !== is;
}

function byPlace(cookies: readonly Cookie[]): Map<string, Cookie> {
  return new Map(cookies.map((cookie) => [markOf([cookie.name, hostOfCookie(cookie), cookie.path ?? "/"]), cookie]));
}

function valueMark(cookie: Cookie | undefined): string | undefined {
  return cookie && markOf(cookie.value);
}

function markOf(secret: unknown): string {
  return createHash("sha256").update(JSON.stringify(secret)).digest("base64url");
}
