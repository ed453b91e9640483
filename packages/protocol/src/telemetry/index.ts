export * from "./eventCatalog.ts";
export * from "./tenantSwitchRecord.ts";
export * from "./trackRequests.ts";
