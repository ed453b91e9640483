import type { App, AppEvents } from "../api/app.ts";
import { Emitter, isAllowed } from "../Emitter.ts";
import { type ClosableWindow, closeWindows } from "./closeWindows.ts";

export type AppPaths = Record<Parameters<App["path"]>[0], string>;
export type AppEmitter = Emitter<AppEvents>;

/** What the real application and its in-memory double do alike: names, folders, readiness and the steps of a quit. */
export abstract class BaseApp extends Emitter<AppEvents> {
  #name: string;
  readonly #paths: AppPaths;
  readonly #ready: Promise<void>;
  #isReady = false;
  #isQuitting = false;

  constructor(name: string, paths: AppPaths, ready: Promise<void>) {
    super();
    this.#name = name;
    this.#paths = { ...paths };
    this.#ready = ready.then(() => {
      this.#isReady = true;
    });
    // The failure belongs to those who ask whenReady().
    this.#ready.catch(() => {});
  }

  protected abstract openWindows(): ClosableWindow[];

  /** The last step of a quit. */
  protected abstract end(): Promise<void>;

  isReady(): boolean {
    return this.#isReady;
  }

  whenReady(): Promise<void> {
    return this.#ready;
  }

  name(): string {
    return this.#name;
  }

  setName(name: string): void {
    this.#name = name;
  }

  path(name: keyof AppPaths): string {
    return this.#paths[name];
  }

  setUserData(dir: string): void {
    this.#paths.userData = dir;
  }

  quit(): void {
    if (this.#isQuitting || !isAllowed((event) => this.emit("before-quit", event))) return;
    // A listener may have asked for a quit of its own, which is under way by now.
    if (!this.#isQuitting) void this.#closeAndEnd();
  }

  async #closeAndEnd(): Promise<void> {
    this.#isQuitting = true;
    let allClosed = false;
    try {
      allClosed = await closeWindows(this.openWindows());
    } finally {
      this.#isQuitting = allClosed;
    }
    if (!allClosed) return;
    try {
      this.emit("will-quit");
    } catch (error) {
      // A listener's bug goes to the top of the process at once; an application without windows must still end.
      void Promise.reject(error);
    }
    await this.end();
  }
}
