/*
 * Encrypts and decrypts texts with a key that is asked of the keyring for each operation and not
 * kept here. Every request passes through one method, which also notes whether the keyring gave
 * the key.
 */
import type { SecureStorage } from "../api/desktop.ts";
import { ShellUnavailableError } from "../ShellUnavailableError.ts";
import { seal, unseal } from "./seal.ts";

/** Gives the user's key, making it on first use. Rejects with a `ShellUnavailableError` when there is no keyring. */
export type Keyring = () => Promise<Uint8Array>;

/** Secure storage over a keyring. */
export class KeyedStorage implements SecureStorage {
  /**
   * Tells of the latest request only, and is false before the first.
   */
  #hasRefused = false;

  constructor(private readonly keyring: Keyring) {}

  hasRefused(): boolean {
    return this.#hasRefused;
  }

  async isAvailable(): Promise<boolean> {
    try {
      await this.#open();
      return true;
    } catch (error) {
      // Any other failure is passed on, not taken for a missing keyring.
      if (error instanceof ShellUnavailableError) return false;
      throw error;
    }
  }

  async encrypt(text: string): Promise<Uint8Array> {
    return seal(text, await this.#open());
  }

  async decrypt(bytes: Uint8Array): Promise<string> {
    // Outside the `try`, so that a keyring's failure isn't reported as damaged data.
    const key = await this.#open();
    try {
      return unseal(bytes, key);
    } catch (cause) {
      const error = new Error("The data is damaged, or was encrypted with another keyring's key.", { cause });
      throw Object.assign(error, { code: "DECRYPTION_FAILED" });
    }
  }

  async #open(): Promise<Uint8Array> {
    try {
      const key = await this.keyring();
      this.#hasRefused = false;
      return key;
    } catch (error) {
      this.#hasRefused = true;
      throw error;
    }
  }
}
