export type { RecordedCall } from "./http/CallRecord.ts";
export type { Fault } from "./http/Faults.ts";
export * from "./startLocalServices.ts";
export * from "./stores/packages.ts";
