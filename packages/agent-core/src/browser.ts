// The agent's way to the browsers, for the test runs that try it beside the running application.
export * from "./features/browser/awaitedDownloads.ts";
export * from "./features/browser/BrowserLine.ts";
export * from "./features/browser/loadedPage.ts";
export * from "./ground/surroundings/withTimeLimit.ts";
