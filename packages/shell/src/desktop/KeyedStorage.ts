import type { SecureStorage } from "../api/desktop.ts";
import { ShellUnavailableError } from "../ShellUnavailableError.ts";
import { seal, unseal } from "./seal.ts";

/** Gives the user's key, making it on first use. Rejects with a `ShellUnavailableError` when there is no keyring. */
export type Keyring = () => Promise<Uint8Array>;

/** Secure storage over a keyring. */
export class KeyedStorage implements SecureStorage {
  constructor(private readonly keyring: Keyring) {}

  async isAvailable(): Promise<boolean> {
    try {
      await this.keyring();
      return true;
    } catch (error) {
      if (error instanceof ShellUnavailableError) return false;
      throw error;
    }
  }

  async encrypt(text: string): Promise<Uint8Array> {
    return seal(text, await this.keyring());
  }

  async decrypt(bytes: Uint8Array): Promise<string> {
    const key = await this.keyring();
    try {
      return unseal(bytes, key);
    } catch (cause) {
      const error = new Error("The data is damaged, or was encrypted with another keyring's key.", { cause });
      throw Object.assign(error, { code: "DECRYPTION_FAILED" });
    }
  }
}
