import { DIRECT_RUNTIME_KEY, type RuntimeTarget, runtimeStoreKey } from "@korvane/protocol";
import type { BrowserModeEvent } from "#shared/browser-mode/BrowserModeEvent.ts";
import type { PluginRun } from "#shared/browser-mode/PluginRun.ts";
import type { BrowserModeSnapshot, BrowserRuntimeState, LaunchStage } from "#shared/browser-mode/runtimeStates.ts";

export type RuntimeStatus = BrowserRuntimeState["status"] | "idle";

/** The kernel tells of its download by events of its own, which the page turns into two more stages. */
export type ShownStage = LaunchStage | "downloading-browser-kernel" | "unpacking-browser-kernel";

export interface LaunchProgress {
  target: RuntimeTarget;
  stage: ShownStage;
  /** Present from the moment that this launch began to download the kernel. */
  kernelDownloadPercent?: number;
  hasUnpackedKernel?: boolean;
}

export interface LaunchFailure {
  target: RuntimeTarget;
  errorCode: string;
  message?: string;
}

/** What the page knows of the browsers: the main process's snapshot, and its events since. */
export interface RuntimesView {
  /** By runtime key, in the order of their launches. An idle browser has no entry. */
  statuses: ReadonlyMap<string, BrowserRuntimeState["status"]>;
  /** By runtime key: whether the last launch was the user's own, or the agent's. */
  ownLaunches: ReadonlyMap<string, boolean>;
  /** Of the launch that reported last. It stays after that launch, since a failure is shown at its step. */
  progress: LaunchProgress | null;
  failure: LaunchFailure | null;
  /** By store. */
  pluginRuns: ReadonlyMap<string, PluginRun>;
  /** The launches whose plugin trouble is no news any more: the user has read it, or a new launch has begun. */
  dismissedLaunchIds: readonly string[];
}

export const NO_RUNTIMES: RuntimesView = {
  statuses: new Map(),
  ownLaunches: new Map(),
  progress: null,
  failure: null,
  pluginRuns: new Map(),
  dismissedLaunchIds: [],
};

export function statusOf({ statuses }: RuntimesView, key: string): RuntimeStatus {
  return statuses.get(key) ?? "idle";
}

export function isSameRuntimeTarget(one: RuntimeTarget | undefined, other: RuntimeTarget): boolean {
  return one !== undefined && runtimeStoreKey(one) === runtimeStoreKey(other);
}

export function firstProgressOf(target: RuntimeTarget): LaunchProgress {
  return { target, stage: target.kind === "store" ? "requesting-permission" : "checking-browser-kernel" };
}

export function withSnapshot(view: RuntimesView, snapshot: BrowserModeSnapshot, companyId: string): RuntimesView {
  const statuses = new Map(snapshot.runtimes.map(({ target, status }) => [runtimeStoreKey(target), status]));
  const withStatuses: RuntimesView = { ...view, statuses };
  return snapshot.pluginRuns.reduce((next, run) => withPluginRun(next, run, companyId), withStatuses);
}

export function withEvent(view: RuntimesView, event: BrowserModeEvent, companyId: string): RuntimesView {
  const { progress, failure } = view;
  switch (event.type) {
    case "kernel:need-download":
    case "kernel:ready":
      return view;
    case "kernel:downloading":
      return withKernelStage(view, { stage: "downloading-browser-kernel", kernelDownloadPercent: event.percent });
    case "kernel:extracting":
      return withKernelStage(view, { stage: "unpacking-browser-kernel", hasUnpackedKernel: true });
    case "runtime:plugins":
      return withPluginRun(view, event.run, companyId);
    case "runtime:launching": {
      const { target, triggerSource } = event;
      const key = runtimeStoreKey(target);
      const launching = withStatus(withoutPluginIssues(view, key), target, "launching");
      const ownLaunches = new Map(view.ownLaunches).set(key, triggerSource === "manual_click");
      return { ...launching, ownLaunches, progress: firstProgressOf(target), failure: null };
    }
    case "runtime:progress": {
      const { target, stage } = event;
      return { ...view, progress: { ...(isSameRuntimeTarget(progress?.target, target) && progress), target, stage } };
    }
    case "runtime:running": {
      const isMended = isSameRuntimeTarget(failure?.target, event.target);
      return { ...withStatus(view, event.target, "running"), failure: isMended ? null : failure };
    }
    case "runtime:closing":
      return withStatus(view, event.target, "closing");
    case "runtime:closed": {
      const { target, errorCode, message } = event;
      return { ...withStatus(view, target, "idle"), failure: errorCode ? { target, errorCode, message } : failure };
    }
  }
}

/** The run itself stays, so that an older one that comes late is still known to be older. */
export function withoutPluginIssues(view: RuntimesView, storeId: string): RuntimesView {
  const run = view.pluginRuns.get(storeId);
  return run ? { ...view, dismissedLaunchIds: [...view.dismissedLaunchIds, run.launchId] } : view;
}

/** The stores whose last launch went without some plugins, and the names of those. */
export function pluginIssuesOf(view: RuntimesView): { storeId: string; plugins: string[] }[] {
  return [...view.pluginRuns].flatMap(([storeId, { completed, launchId, results }]) => {
    if (!completed || view.dismissedLaunchIds.includes(launchId)) return [];
    const missing = results.filter(({ status }) => ["failed", "timed_out", "load_unverified"].includes(status));
    return missing.length > 0 ? { storeId, plugins: missing.map(({ displayName }) => displayName) } : [];
  });
}

/** The standard browser reads as open until it has closed. */
export function directStatusOf(view: RuntimesView): Exclude<RuntimeStatus, "closing"> {
  const status = statusOf(view, DIRECT_RUNTIME_KEY);
  return status === "closing" ? "running" : status;
}

function withStatus(view: RuntimesView, target: RuntimeTarget, status: RuntimeStatus): RuntimesView {
  const statuses = new Map(view.statuses);
  if (status === "idle") statuses.delete(runtimeStoreKey(target));
  else statuses.set(runtimeStoreKey(target), status);
  return { ...view, statuses };
}

function withKernelStage(view: RuntimesView, change: Omit<LaunchProgress, "target">): RuntimesView {
  return view.progress ? { ...view, progress: { ...view.progress, ...change } } : view;
}

function withPluginRun(view: RuntimesView, run: PluginRun, companyId: string): RuntimesView {
  const held = view.pluginRuns.get(run.target.storeId);
  const isNewer =
    !held || (held.launchId === run.launchId ? run.completed || !held.completed : run.startedAt > held.startedAt);
  if (run.companyId !== companyId || !isNewer) return view;
  return { ...view, pluginRuns: new Map(view.pluginRuns).set(run.target.storeId, run) };
}
