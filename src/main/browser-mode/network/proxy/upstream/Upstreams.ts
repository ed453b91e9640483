import type { Socket } from "node:net";
import { createSecureContext, type SecureContext } from "node:tls";
import { raceWithSignal } from "#shared/failures/raceWithSignal.ts";
import { trustedRootsFor } from "../../trustedRootsFor.ts";
import { ProxyError } from "../ProxyError.ts";
import { connectDirect } from "./connectDirect.ts";
import { HostResolver } from "./HostResolver.ts";
import { isPublicAddress } from "./isPublicAddress.ts";
import { openPopTunnel, PopConnectionError, type PopEndpoint } from "./openPopTunnel.ts";

export interface RouteTarget {
  host: string;
  port: number;
  /** As in "example.com:443". */
  value: string;
}

export interface UpstreamOptions {
  /** The file of a root that is trusted for a point of presence on this machine. Empty when there is none. */
  extraCaPath: string;
  directResolver?: HostResolver;
  popResolver?: HostResolver;
  /** Which addresses a DIRECT rule may lead to. Only tests allow others than the public ones. */
  isDirectTarget?: (address: string) => boolean;
  popIdleTimeoutMs?: number;
}

/** The two roads to a host, with what all stores share on them: answers of the name server, and trusted roots. */
export class Upstreams {
  readonly #directResolver: HostResolver;
  readonly #popResolver: HostResolver;
  /** The trusted roots, by the host of a point of presence. Reading them would be a good part of each tunnel's time. */
  readonly #secureContexts = new Map<string, SecureContext>();

  constructor(private readonly options: UpstreamOptions) {
    this.#directResolver = options.directResolver ?? new HostResolver();
    this.#popResolver = options.popResolver ?? new HostResolver();
  }

  /** `isStillAllowed` is asked after the look-up, in which the company whose rule this was may have been left. */
  async openDirect({ host, port }: RouteTarget, isStillAllowed: () => boolean, signal: AbortSignal): Promise<Socket> {
    const { isDirectTarget = isPublicAddress } = this.options;
    const addresses = (await raceWithSignal(this.#directResolver.resolve(host), signal)).filter(isDirectTarget);
    if (addresses.length === 0) throw new Error(`direct route resolved no public address for ${host}`);
    if (!isStillAllowed()) throw new ProxyError("Routing context changed", "ROUTING_CONTEXT_CHANGED");
    try {
      return await connectDirect({ host, port, addresses }, signal);
    } catch (error) {
      if (!signal.aborted) this.#directResolver.invalidate(host);
      throw error;
    }
  }

  async openThroughPop(target: RouteTarget, pop: PopEndpoint, signal: AbortSignal): Promise<Socket> {
    const found = Promise.all([this.#popResolver.resolve(pop.host), this.#secureContextFor(pop.host)]);
    const [[address], secureContext] = await raceWithSignal(found, signal);
    const idleTimeoutMs = this.options.popIdleTimeoutMs;
    try {
      return await openPopTunnel({ ...pop, address, secureContext, idleTimeoutMs }, target.value, signal);
    } catch (error) {
      if (error instanceof PopConnectionError) {
        this.#popResolver.invalidate(pop.host);
        this.#secureContexts.delete(pop.host);
      }
      throw error;
    }
  }

  async #secureContextFor(host: string): Promise<SecureContext> {
    const context =
      this.#secureContexts.get(host) ??
      createSecureContext({ ca: await trustedRootsFor(host, this.options.extraCaPath) });
    this.#secureContexts.set(host, context);
    return context;
  }
}
