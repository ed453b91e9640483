import { existsSync, readdirSync, rmSync } from "node:fs";
import { join } from "node:path";
import { readJsonFile, replaceFileSync } from "@korvane/files";
import { type AppContext, check } from "@korvane/protocol";
import { maxBy } from "es-toolkit";
import { Authorization } from "./Authorization.ts";

/**
 * One plugin's authorizations in the account's folder, where its other companies find them. Each company has a file of
 * its own, so that an uninstall takes nothing from the others, and the last one leaves nothing behind.
 */
export class AccountProfiles {
  readonly #folder: string;
  readonly #ownName: string;

  constructor(home: string, { accountId, companyId }: AppContext, pluginName: string) {
    this.#folder = join(home, "accounts", accountId, "plugins", pluginName);
    this.#ownName = `${companyId}.json`;
  }

  share(authorization: Authorization): void {
    replaceFileSync(join(this.#folder, this.#ownName), JSON.stringify(authorization), { mode: 0o600 });
  }

  withdraw(): void {
    rmSync(join(this.#folder, this.#ownName), { force: true });
  }

  /** Of those that are still valid, the one that lasts longest. */
  ofAnotherCompany(now: number): Authorization | undefined {
    const names = existsSync(this.#folder) ? readdirSync(this.#folder) : [];
    const valid = names
      .filter((name) => name.endsWith(".json") && name !== this.#ownName)
      .flatMap((name) => {
        const stored = check(Authorization, readJsonFile(join(this.#folder, name)));
        return stored.ok && stored.value.expiresAt > now ? stored.value : [];
      });
    return maxBy(valid, ({ expiresAt }) => expiresAt);
  }
}
