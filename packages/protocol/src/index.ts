export * from "./appContext.ts";
export * from "./checkKit.ts";
export * from "./deepLinks.ts";
export * from "./filePreviewUrls.ts";
export * from "./requestTracker.ts";
