export * from "./database.ts";
export * from "./integrity.ts";
