export * from "./pageSettings.ts";
export * from "./serviceSettings.ts";
