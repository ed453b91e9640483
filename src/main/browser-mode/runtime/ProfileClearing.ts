import {
  type AppContext,
  DIRECT_RUNTIME_KEY,
  type RuntimeTarget,
  runtimeStoreKey,
  targetFromStoreId,
} from "@korvane/protocol";
import type { BrowserModeSnapshot, RuntimeCloseSource } from "#shared/browser-mode/runtimeStates.ts";
import type { NativeLayer } from "./createNativeLayer.ts";
import type { LazyLayer } from "./LazyLayer.ts";
import type { StoreRuntimes } from "./stores/StoreRuntimes.ts";

/** The browsers whose data is cleared. */
interface RunningBrowsers {
  readonly native: LazyLayer<NativeLayer>;
  readonly stores: LazyLayer<StoreRuntimes>;
  getSnapshot(): BrowserModeSnapshot;
  closeRuntime(target: RuntimeTarget, source: RuntimeCloseSource): Promise<void>;
}

/** Signs browsers out of everything, one request at a time. Meanwhile no store is launched. */
export class ProfileClearing {
  isUnderWay = false;

  constructor(
    private readonly browsers: RunningBrowsers,
    private readonly getAppContext: () => AppContext | null,
  ) {}

  /** Takes a runtime store key; without one, all stores of the current company are meant. */
  async clearProfile(key?: string): Promise<void> {
    await this.exclusively(() => this.closeAndClear(key));
  }

  /** Also empties the cookies that the service keeps, which the next launch would bring back. */
  async clearAllProfile(storeId: string, envId: string): Promise<void> {
    const companyId = this.getAppContext()?.companyId;
    await this.exclusively(async () => {
      await this.closeAndClear(storeId);
      const stores = await this.browsers.stores.load();
      if (!companyId || companyId !== this.getAppContext()?.companyId) {
        throw new Error("Company changed while clearing browser data");
      }
      await stores.emptyStoredCookies({ storeId, envId, companyId });
    });
  }

  private async exclusively(work: () => Promise<void>): Promise<void> {
    if (this.isUnderWay) throw new Error("Browser data is already being cleared");
    this.isUnderWay = true;
    try {
      await work();
    } finally {
      this.isUnderWay = false;
    }
  }

  private async closeAndClear(key: string | undefined): Promise<void> {
    const { browsers } = this;
    const companyId = this.getAppContext()?.companyId;
    if (!companyId && key !== DIRECT_RUNTIME_KEY)
      throw new Error("A current company is required to clear browser data");
    const { launcher } = await browsers.native.load();
    const running = browsers.getSnapshot().runtimes.map(({ target }) => target);
    const targets = key === undefined ? running.filter(({ kind }) => kind === "store") : [targetFromStoreId(key)];
    // Without a snapshot, the close has nothing to upload.
    for (const target of targets) launcher.discardCookieSnapshots(runtimeStoreKey(target));
    await Promise.all(targets.map((target) => browsers.closeRuntime(target, "profile_clear")));
    if (companyId && key !== DIRECT_RUNTIME_KEY) await (await browsers.stores.load()).cookies.forget(companyId, key);
    await launcher.clearProfile(key, companyId);
  }
}
