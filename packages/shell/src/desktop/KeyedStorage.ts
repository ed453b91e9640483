import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import type { SecureStorage } from "../api/desktop.ts";
import { ShellUnavailableError } from "../ShellUnavailableError.ts";

export const KEY_BYTES = 32;
const CIPHER = "aes-256-gcm";
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/** Gives the user's key, making it on first use. Rejects with a `ShellUnavailableError` when there is no keyring. */
export type Keyring = () => Promise<Uint8Array>;

/** Secure storage over a keyring. What it writes is nonce, tag, cipher text. */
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
    const nonce = randomBytes(NONCE_BYTES);
    const cipher = createCipheriv(CIPHER, await this.keyring(), nonce);
    const body = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
    return Buffer.concat([nonce, cipher.getAuthTag(), body]);
  }

  async decrypt(bytes: Uint8Array): Promise<string> {
    const key = await this.keyring();
    try {
      const decipher = createDecipheriv(CIPHER, key, bytes.subarray(0, NONCE_BYTES), { authTagLength: TAG_BYTES });
      decipher.setAuthTag(bytes.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES));
      return Buffer.concat([decipher.update(bytes.subarray(NONCE_BYTES + TAG_BYTES)), decipher.final()]).toString();
    } catch (cause) {
      const error = new Error("The data is damaged, or was encrypted with another keyring's key.", { cause });
      throw Object.assign(error, { code: "DECRYPTION_FAILED" });
    }
  }
}
