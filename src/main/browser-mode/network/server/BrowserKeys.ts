import { randomBytes } from "node:crypto";

/**
 * Each running browser's key to the browser server. Only the main process and our extension's private storage hold it,
 * since an Origin can be rewritten by any other extension.
 */
export class BrowserKeys {
  private readonly storeIds = new Map<string, string>();

  /** Good until it is revoked. */
  issue(storeId: string): string {
    const key = randomBytes(32).toString("base64url");
    this.storeIds.set(key, storeId);
    return key;
  }

  revoke(key: string): void {
    this.storeIds.delete(key);
  }

  /** The runtime store key of the browser that has this key. */
  storeIdOf(key: string | undefined): string | undefined {
    return key === undefined ? undefined : this.storeIds.get(key);
  }
}
