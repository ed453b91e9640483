import { randomBytes } from "node:crypto";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { replaceFileSync } from "@korvane/files";
import { KEY_BYTES, seal, unseal } from "@korvane/shell/helper";

/** Seals secrets for the store. The key lies in the "dev" folder, which no backup carries. */
export class SecretBox {
  readonly #keyPath: string;
  #key: Buffer | undefined;

  constructor(home: string) {
    this.#keyPath = join(home, "dev", "secret.key");
  }

  seal(secret: string): string {
    return seal(secret, this.#keyOfThisMachine()).toString("base64");
  }

  /** Undefined for what was sealed with another key, as after an import: the user has to give it again. */
  open(sealed: string): string | undefined {
    const key = this.#keyOfThisMachine();
    try {
      return unseal(Buffer.from(sealed, "base64"), key);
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
