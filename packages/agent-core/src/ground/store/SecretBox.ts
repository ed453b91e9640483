import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { replaceFileSync } from "@korvane/files";

const CIPHER = "aes-256-gcm";
const KEY_BYTES = 32;
const NONCE_BYTES = 12;
const TAG_BYTES = 16;

/** Seals secrets for the store. The key lies in the "dev" folder, which no backup carries. */
export class SecretBox {
  readonly #keyPath: string;
  #key: Buffer | undefined;

  constructor(home: string) {
    this.#keyPath = join(home, "dev", "secret.key");
  }

  seal(secret: string): string {
    const nonce = randomBytes(NONCE_BYTES);
    const cipher = createCipheriv(CIPHER, this.#keyOfThisMachine(), nonce);
    const sealed = Buffer.concat([cipher.update(secret, "utf8"), cipher.final()]);
    return Buffer.concat([nonce, cipher.getAuthTag(), sealed]).toString("base64");
  }

  /** Undefined for what was sealed with another key, as after an import: the user has to give it again. */
  open(sealed: string): string | undefined {
    const key = this.#keyOfThisMachine();
    const bytes = Buffer.from(sealed, "base64");
    try {
      const decipher = createDecipheriv(CIPHER, key, bytes.subarray(0, NONCE_BYTES), { authTagLength: TAG_BYTES });
      decipher.setAuthTag(bytes.subarray(NONCE_BYTES, NONCE_BYTES + TAG_BYTES));
      return Buffer.concat([decipher.update(bytes.subarray(NONCE_BYTES + TAG_BYTES)), decipher.final()]).toString();
    } catch {
      return undefined;
    }
  }

  #keyOfThisMachine(): Buffer {
    this.#key ??= existsSync(this.#keyPath) ? readFileSync(this.#keyPath) : undefined;
    if (this.#key?.length === KEY_BYTES) return this.#key;
    const key = randomBytes(KEY_BYTES);
    replaceFileSync(this.#keyPath, key, { mode: 0o600 });
    this.#key = key;
    return key;
  }
}
