/** Most starts of the application need no browser, so that code is loaded when the first one is wanted. */
export class LazyLayer<Layer> {
  /** Until it is there, nothing that it would own exists. */
  loaded: Layer | undefined;
  private loading: Promise<Layer> | undefined;

  constructor(private readonly create: () => Promise<Layer>) {}

  async load(): Promise<Layer> {
    this.loading ??= this.create().catch((error) => {
      // The next launch tries again.
      this.loading = undefined;
      throw error;
    });
    this.loaded = await this.loading;
    return this.loaded;
  }
}
