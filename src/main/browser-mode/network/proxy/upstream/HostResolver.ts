/*
 * Turns a host name into at least one IP address, or fails with a ProxyError or the look-up's own
 * error. An address passes straight through, a fresh answer comes from memory, and otherwise all
 * who ask at the same time share one look-up. Old answers stay stored beyond their time, because a
 * failed look-up falls back on them.
 */
import { lookup } from "node:dns/promises";
import { isIP } from "node:net";
import { ProxyError } from "../ProxyError.ts";

export type Addresses = [first: string, ...others: string[]];

export interface HostResolverOptions {
  lookup?: (host: string) => Promise<string[]>;
  ttlMs?: number;
  timeoutMs?: number;
  now?: () => number;
}

/** Remembers answers for a short while, and for longer when the name server fails or is slow. */
export class HostResolver {
  readonly #answers = new Map<string, { addresses: Addresses; resolvedAt: number }>();
  readonly #lookups = new Map<string, Promise<Addresses>>();
  readonly #options: Required<HostResolverOptions>;

  constructor({ lookup = askSystem, ttlMs = 30_000, timeoutMs = 5000, now = Date.now }: HostResolverOptions = {}) {
    this.#options = { lookup, ttlMs, timeoutMs, now };
  }

  async resolve(host: string): Promise<Addresses> {
    if (isIP(host)) return [host];
    const known = this.#answers.get(host);
    if (known && this.#options.now() - known.resolvedAt <= this.#options.ttlMs) return known.addresses;
    // Nothing is awaited between this get and the set below, so two callers can't both start a
    // look-up. Once settled it is removed, and a failure isn't kept for the next caller.
    const running = this.#lookups.get(host) ?? this.#lookUp(host).finally(() => this.#lookups.delete(host));
    this.#lookups.set(host, running);
    return running;
  }

  /** After a failed connection: the host may have moved. */
  invalidate(host: string): void {
    // This also takes away the fallback, even for a look-up that is already running.
    this.#answers.delete(host);
  }

  async #lookUp(host: string): Promise<Addresses> {
    const { lookup, timeoutMs, now } = this.#options;
    let timer: NodeJS.Timeout | undefined;
    const timeout = new Promise<never>((_, reject) => {
      const giveUp = () => reject(new ProxyError(`DNS lookup timed out for ${host}`, "DNS_LOOKUP_TIMEOUT"));
      timer = setTimeout(giveUp, timeoutMs);
    });
    try {
      // An answer that comes after the timeout has lost the race and is never stored. Entries that
      // aren't addresses, such as alias names, are dropped.
      const [first, ...others] = (await Promise.race([lookup(host), timeout])).filter((entry) => isIP(entry));
      if (!first) throw new ProxyError(`DNS lookup returned no address for ${host}`, "ENOTFOUND");
      const addresses: Addresses = [first, ...others];
      this.#answers.set(host, { addresses, resolvedAt: now() });
      return addresses;
    } catch (error) {
      const earlier = this.#answers.get(host);
      // resolvedAt stays as it was, so the next call asks the name server again.
      if (earlier) return earlier.addresses;
      throw error;
    } finally {
      clearTimeout(timer);
    }
  }
}

/** IPv4 comes first: a point of presence is tried at its first address only, and every computer has that road. */
async function askSystem(host: string): Promise<string[]> {
  const answers = await lookup(host, { all: true, order: "ipv4first" });
  return answers.map(({ address }) => address);
}
