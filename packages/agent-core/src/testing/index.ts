export * from "./AgentDriver.ts";
export * from "./agentInThisProcess.ts";
export * from "./createTestAgent.ts";
export * from "./TestWindow.ts";
