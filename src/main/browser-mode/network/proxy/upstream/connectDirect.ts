import { once } from "node:events";
import { connect, isIP, type Socket } from "node:net";
import { whileOpening } from "./whileOpening.ts";

/** Node's own 250 ms would give up on a healthy host across an ocean. The last address has no limit. */
const ATTEMPT_MS = 2000;

/** Tries the addresses one after the other, and no other: the name isn't looked up a second time. */
export function connectDirect(
  { host, port, addresses }: { host: string; port: number; addresses: string[] },
  signal: AbortSignal,
): Promise<Socket> {
  const answers = addresses.map((address) => ({ address, family: isIP(address) }));
  const socket = connect({
    host,
    port,
    autoSelectFamily: true,
    autoSelectFamilyAttemptTimeout: ATTEMPT_MS,
    lookup: (_host, _options, answer) => process.nextTick(answer, null, answers),
  });
  return whileOpening(socket, once(socket, "connect"), signal);
}
