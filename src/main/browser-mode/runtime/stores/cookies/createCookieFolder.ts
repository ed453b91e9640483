import { createHash } from "node:crypto";
import { readdir, readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { replaceFile, retryTransientFileOp, systemErrorCode } from "@korvane/files";
import type { SecureStorage } from "@korvane/shell";
import { once } from "es-toolkit";
import { LogRateLimiter } from "#shared/logging/LogRateLimiter.ts";
import { summarizeError } from "#shared/logging/summarizeError.ts";
import { SerialQueue } from "#shared/SerialQueue.ts";
import type { LogBrowserMode } from "../../../../telemetry/log/BrowserConsoleLog.ts";
import type { CookieOwner, CookieSnapshot, CookieSnapshots } from "./CookieSnapshot.ts";

const FILE_NAME = /^[\da-f]{64}$/;

/** A file for each snapshot. Where nothing can encrypt them, they last only as long as the process. */
export function createCookieFolder(
  folder: string,
  { secureStorage, logBrowserMode }: { secureStorage: SecureStorage; logBrowserMode: LogBrowserMode },
): CookieSnapshots {
  const writes = new SerialQueue();
  const kept = new Map<string, CookieSnapshot>();
  const failureLog = new LogRateLimiter();
  const load = once(async () => {
    for (const name of await readdir(folder).catch(() => [])) {
      // A write that broke off has left such a file.
      if (!FILE_NAME.test(name)) await rm(join(folder, name), { force: true }).catch(() => {});
      const snapshot = await read(name);
      if (snapshot && !kept.has(name)) kept.set(name, snapshot);
    }
  });

  async function read(name: string): Promise<CookieSnapshot | undefined> {
    const path = join(folder, name);
    try {
      return JSON.parse(await secureStorage.decrypt(await readFile(path)));
    } catch (error) {
      // What is damaged, or was encrypted on another machine, can't come back. All else a later start may be able to read.
      if (systemErrorCode(error) === "DECRYPTION_FAILED") await rm(path, { force: true }).catch(() => {});
      return undefined;
    }
  }

  /** As it is kept by then: of several calls the last one leaves the latest. */
  function save(name: string): Promise<void> {
    return writes.run(name, async () => {
      const path = join(folder, name);
      const snapshot = kept.get(name);
      try {
        if (!snapshot) await retryTransientFileOp(() => rm(path, { force: true }));
        else await replaceFile(path, await secureStorage.encrypt(JSON.stringify(snapshot)), { mode: 0o600 });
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
      return [...kept.values()];
    },
    async find(owner) {
      await load();
      return kept.get(fileNameOf(owner));
    },
    keep(snapshot) {
      const name = fileNameOf(snapshot);
      kept.set(name, snapshot);
      return save(name);
    },
    async remove(owner) {
      await load();
      const name = fileNameOf(owner);
      kept.delete(name);
      await save(name);
    },
  };
}

/** The ids come from the service, and may hold anything. */
function fileNameOf({ companyId, storeId, envId }: CookieOwner): string {
  return createHash("sha256")
    .update(JSON.stringify([companyId, storeId, envId]))
    .digest("hex");
}
