import type { NativeLayer } from "./createNativeLayer.ts";

/** Most starts of the application need no browser, so that code is loaded when the first one is wanted. */
export class LazyNativeLayer {
  /** Until it is there, no browser runs. */
  loaded: NativeLayer | undefined;
  private loading: Promise<NativeLayer> | undefined;

  constructor(private readonly create: () => Promise<NativeLayer>) {}

  async load(): Promise<NativeLayer> {
    this.loading ??= this.create().catch((error) => {
      // The next launch tries again.
      this.loading = undefined;
      throw error;
    });
    this.loaded = await this.loading;
    return this.loaded;
  }
}
