export type { BridgeScript, BridgeShell } from "./api/bridge.ts";
export type { Platform } from "./api/platform.ts";
export type { Port } from "./api/port.ts";
