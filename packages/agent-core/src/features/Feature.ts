import type { Tool } from "../conversation/tools/Tool.ts";
import type { ControlHandlers } from "../ground/control/ControlPlane.ts";

/** One thing that the agent can do besides chatting. It lives as long as its context, and ends with `life`. */
export interface Feature {
  /** For the model. */
  tools?: Tool[];
  /** For the pages. Each resource has one owner. */
  handlers?: ControlHandlers;
  /** Once for a new store, before `start`: puts in the demo data that the feature was given, if any. */
  seedDemo?(): void;
  /** The context is loaded, and the turns that a crash left running are settled. */
  start?(): void;
  /** The cloud can be called from now on. */
  onFirstToken?(): void;
  /** Install jobs that a company switch would cut off. */
  runningJobCount?(): number;
}
