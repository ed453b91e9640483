/** The managed plugins of a store's present launch, or of its last one. */
export interface PluginRun {
  target: { kind: "store"; storeId: string };
  companyId: string;
  launchId: string;
  startedAt: number;
  /** True once the store runs and its browser has been asked which of them it loaded. */
  completed: boolean;
  /** In the order of the launch configuration. */
  results: PluginRunResult[];
}

export interface PluginRunResult {
  inputIndex: number;
  /** Absent for an entry that couldn't be read. */
  pluginId?: string;
  displayName: string;
  version?: string;
  extensionId?: string;
  status: PluginRunStatus;
  code?: string;
}

/** In the order in which a plugin passes them. */
export type PluginRunStatus =
  | "pending"
  | "cache_hit"
  | "downloading"
  | "extracting"
  | "ready"
  | "failed"
  | "timed_out"
  | "load_requested"
  | "loaded"
  | "load_unverified";
