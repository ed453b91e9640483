export * from "./builders.ts";
export * from "./issuesOf.ts";
export * from "./recordedTurns.ts";
export * from "./sampleControlParams.ts";
export * from "./TurnRecorder.ts";
