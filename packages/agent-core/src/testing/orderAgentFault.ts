import type { z } from "@korvane/protocol";
import type { FaultOrder } from "../ground/surroundings/PlayedFaults.ts";

export type OrderedFault = z.input<typeof FaultOrder>;

/** Orders a played fault from the agent's listener. */
export async function orderAgentFault(listener: { baseUrl: string; bearerToken: string }, fault: OrderedFault) {
  const headers = { authorization: `Bearer ${listener.bearerToken}` };
  const { status } = await fetch(`${listener.baseUrl}/test/fault`, {
    method: "POST",
    headers,
    body: JSON.stringify(fault),
  });
  if (status !== 204) throw new Error(`The agent answered the fault order with ${status}`);
}
