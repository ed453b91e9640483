export * from "../ground/model/TurnModel.ts";
export * from "./AgentDriver.ts";
export * from "./agentInThisProcess.ts";
export * from "./chatRequests.ts";
export * from "./createTestAgent.ts";
export * from "./readRecording.ts";
export * from "./TestWindow.ts";
export * from "./threads.ts";
