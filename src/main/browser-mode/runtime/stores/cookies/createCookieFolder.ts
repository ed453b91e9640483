import { createHash } from "node:crypto";
import { readdir, readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { replaceFile, retryTransientFileOp, systemErrorCode } from "@korvane/files";
import { checked } from "@korvane/protocol";
import type { SecureStorage } from "@korvane/shell";
import { once } from "es-toolkit";
import { LogRateLimiter } from "#shared/logging/LogRateLimiter.ts";
import { summarizeError } from "#shared/logging/summarizeError.ts";
import { SerialQueue } from "#shared/SerialQueue.ts";
import type { LogBrowserMode } from "../../../../telemetry/log/BrowserConsoleLog.ts";
import { type CookieOwner, KeptCookies, type UnsentCookieStore, type UnsentCookies } from "./UnsentCookies.ts";

/**
 * A file for each store. The cookies themselves are in there only once the keyring is open; until then they are in memory
 * and in the browser's profile.
 */
export function createCookieFolder(
  folder: string,
  { secureStorage, logBrowserMode }: { secureStorage: SecureStorage; logBrowserMode: LogBrowserMode },
): UnsentCookieStore {
  const writes = new SerialQueue();
  const kept = new Map<string, UnsentCookies>();
  const failureLog = new LogRateLimiter();
  const load = once(async () => {
    for (const name of await readdir(folder).catch(() => [])) {
      const path = join(folder, name);
      // What can't be read now, a later start may be able to read.
      const text = await readFile(path, "utf8").catch(() => undefined);
      if (text === undefined || kept.has(name)) continue;
      try {
        const unsent = checked(KeptCookies, JSON.parse(text));
        if (name !== fileNameOf(unsent.owner)) throw new Error("A write that broke off has left this file");
        kept.set(name, unsent);
      } catch {
        await rm(path, { force: true }).catch(() => {});
      }
    }
  });

  async function unseal(unsent: UnsentCookies): Promise<void> {
    if (!unsent.sealedCookies || secureStorage.hasRefused()) return;
    try {
      unsent.cookies = JSON.parse(await secureStorage.decrypt(Buffer.from(unsent.sealedCookies, "base64")));
    } catch (error) {
      // What was encrypted on another machine can't come back.
      if (systemErrorCode(error) !== "DECRYPTION_FAILED") return;
    }
    delete unsent.sealedCookies;
  }

  /** A keyring that has refused would ask the person for its password again, at every cookie. */
  async function seal(cookies: UnsentCookies["cookies"]): Promise<string | undefined> {
    if (!cookies || secureStorage.hasRefused()) return undefined;
    const bytes = await secureStorage.encrypt(JSON.stringify(cookies)).catch(() => undefined);
    return bytes && Buffer.from(bytes).toString("base64");
  }

  /** As it is kept by then: of several calls the last one leaves the latest. */
  function save(name: string): Promise<void> {
    return writes.run(name, async () => {
      const path = join(folder, name);
      const unsent = kept.get(name);
      try {
        if (!unsent) return await retryTransientFileOp(() => rm(path, { force: true }));
        const { cookies, ...state } = unsent;
        await replaceFile(path, JSON.stringify({ ...state, sealedCookies: await seal(cookies) }), { mode: 0o600 });
      } catch (error) {
        const allowed = failureLog.shouldLog("save");
        const details = { ...summarizeError(error), ...allowed };
        if (allowed) logBrowserMode("warn", "[browser-mode] failed to keep cookies that the service may lack", details);
      }
    });
  }

  return {
    async list() {
      await load();
      await Promise.all([...kept.values()].map(unseal));
      return [...kept.values()];
    },
    keep(unsent) {
      const name = fileNameOf(unsent.owner);
      kept.set(name, unsent);
      return save(name);
    },
    async remove(unsent) {
      const name = fileNameOf(unsent.owner);
      if (kept.get(name) !== unsent) return;
      kept.delete(name);
      await save(name);
    },
  };
}

function fileNameOf({ companyId, storeId, envId }: CookieOwner): string {
  return createHash("sha256")
    .update(JSON.stringify([companyId, storeId, envId]))
    .digest("hex");
}
