import { connectToParent } from "./processes/connectToParent.ts";

export type { ParentPort } from "./api/parentPort.ts";
export type { Port } from "./api/port.ts";

/** For secrets that a helper keeps itself. */
export { KEY_BYTES, seal, unseal } from "./desktop/seal.ts";
export { createChannel } from "./messaging/PortRouter.ts";

/** This helper's line to the main process; null when the script was started by hand. */
export const parentPort = connectToParent(process);
