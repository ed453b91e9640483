// What the main process imports. Nothing here may load the store: the agent itself is "./gateway".
export * from "./createDefaultSetupConfig.ts";
export * from "./mcpOAuthRedirect.ts";
export * from "./resolveLangSmithTracingEnv.ts";
