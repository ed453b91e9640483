import type { ChatTransport, SubscribeOptions } from "./ChatTransport.ts";

type Subscribing = Pick<ChatTransport, "sendSubscribe" | "sendUnsubscribe">;

const leasesByTransport = new WeakMap<Subscribing, Map<string, number>>();

/** However many views watch a session, the agent sees one subscribe and one unsubscribe. Returns the release. */
export function acquireSessionSubscription(transport: Subscribing, sessionId: string, options?: SubscribeOptions) {
  const leases = leasesByTransport.get(transport) ?? new Map<string, number>();
  leasesByTransport.set(transport, leases);
  const held = leases.get(sessionId) ?? 0;
  leases.set(sessionId, held + 1);
  if (held === 0) transport.sendSubscribe(sessionId, options);

  let isReleased = false;
  return (): void => {
    if (isReleased) return;
    isReleased = true;
    const left = (leases.get(sessionId) ?? 1) - 1;
    if (left > 0) {
      leases.set(sessionId, left);
    } else {
      leases.delete(sessionId);
      transport.sendUnsubscribe(sessionId);
    }
  };
}

/** Gives a subscription that is held a new cursor. False when nobody holds one. */
export function refreshSessionSubscription(transport: Subscribing, sessionId: string, options: SubscribeOptions) {
  const isHeld = leasesByTransport.get(transport)?.has(sessionId) ?? false;
  if (isHeld) transport.sendSubscribe(sessionId, options);
  return isHeld;
}
