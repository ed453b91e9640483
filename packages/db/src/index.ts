export * from "./database.ts";
export * from "./foldLog.ts";
export * from "./integrity.ts";
export * from "./raisingFormats.ts";
