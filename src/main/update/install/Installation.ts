/** How a downloaded and checked release becomes the one that runs. It differs from system to system. */
export interface Installation {
  /** Does all that takes long, while the user goes on working. */
  prepare(file: string, version: string): Promise<void>;
  /** Puts the prepared release in the place of this one, and asks the application to quit and start again. */
  install(): void;
}
