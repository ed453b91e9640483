export * from "./cappedJournal.ts";
export * from "./encodePalettePng.ts";
export * from "./fileErrors.ts";
export * from "./findStorageTrouble.ts";
export * from "./flushFolder.ts";
export * from "./makePrivateFolder.ts";
export * from "./readJsonFile.ts";
export * from "./replaceFile.ts";
