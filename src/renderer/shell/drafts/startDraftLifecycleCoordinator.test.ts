/*
 * Runs the coordinator through scripted orders of prepare, release and waiting, all under the
 * request id r1. Each callback records its step in told, and the joined record must match the
 * story, so wrong order, missing steps and repeated ones all show.
 */
import { setImmediate as settle } from "node:timers/promises";
import { expect, test } from "vitest";
import { ListenerSet } from "#shared/ListenerSet.ts";
import { startDraftLifecycleCoordinator } from "./startDraftLifecycleCoordinator.ts";

test.each([
  { steps: "prepare prepare wait prepare", fails: "", story: "freeze flush true" },
  { steps: "prepare wait release release", fails: "", story: "freeze flush true thaw" },
  { steps: "prepare release wait", fails: "", story: "freeze thaw flush" },
  { steps: "prepare wait release", fails: "flush", story: "freeze flush thaw false" },
  { steps: "prepare release wait", fails: "freeze", story: "freeze false" },
])("$steps with a failing $fails: $story", async ({ steps, fails, story }) => {
  const requests = { prepare: new ListenerSet<[string]>(), release: new ListenerSet<[string]>() };
  const told: string[] = [];
  function tell(step: string): void {
    // Recorded before the throw, so a failing step still appears in the story.
    told.push(step);
    if (step === fails) throw new Error(step);
  }
  startDraftLifecycleCoordinator({
    onPrepare: (listener) => requests.prepare.add(listener),
    onRelease: (listener) => requests.release.add(listener),
    acknowledge: (_requestId, ok) => tell(String(ok)),
    freeze() {
      tell("freeze");
      return () => tell("thaw");
    },
    flush: async () => tell("flush"),
  });
  for (const step of steps.split(" ")) {
    // Emitting doesn't wait: in "prepare release wait" the release lands before flush starts, so
    // the thaw comes first and no answer follows.
    if (step === "prepare" || step === "release") requests[step].emit("r1");
    else await settle();
  }
  expect(told.join(" ")).toBe(story);
});
