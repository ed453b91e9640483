import { randomBytes } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Keyring } from "../desktop/KeyedStorage.ts";
import { KEY_BYTES } from "../desktop/seal.ts";

/** A keyring in a test's home: whoever is launched in that home again finds the same key. */
export function fileKeyring(home: string): Keyring {
  const path = join(home, ".test-keyring");
  return async () => {
    if (!existsSync(path)) {
      mkdirSync(home, { recursive: true });
      writeFileSync(path, randomBytes(KEY_BYTES), { mode: 0o600 });
    }
    return readFileSync(path);
  };
}
