import { readFile, rm } from "node:fs/promises";
import { replaceFile, retryTransientFileOp, systemErrorCode } from "@korvane/files";
import { checked, nonBlankText, nonNegativeInteger, openRecord, strictRecord, z } from "@korvane/protocol";
import type { SecureStorage } from "@korvane/shell";
import type { Logger } from "#shared/logging/Logger.ts";

export const PersistedSession = strictRecord({
  accessToken: z.string().nullable(),
  accessTokenExpiresAt: nonNegativeInteger.nullable(),
  refreshToken: nonBlankText,
  updatedAt: nonNegativeInteger,
});
export type PersistedSession = z.infer<typeof PersistedSession>;

const StoredAuthSession = openRecord({
  accessTokenCiphertext: nonBlankText.nullable(),
  accessTokenExpiresAt: nonNegativeInteger.nullable(),
  refreshTokenCiphertext: nonBlankText,
  updatedAt: nonNegativeInteger,
});

/** The tokens between two runs. Where nothing can encrypt them, they last only as long as the process. */
export function createSessionFileStore(path: string, secureStorage: SecureStorage, log: Logger) {
  const encrypt = async (token: string) => Buffer.from(await secureStorage.encrypt(token)).toString("base64");
  const decrypt = (ciphertext: string) => secureStorage.decrypt(Buffer.from(ciphertext, "base64"));
  const clear = () => retryTransientFileOp(() => rm(path, { force: true }));

  return {
    /** Rejects while the keyring can't be used: the session is there, and a later start may be able to read it. */
    async read(): Promise<PersistedSession | null> {
      try {
        const stored = checked(StoredAuthSession, JSON.parse(await readFile(path, "utf8")));
        const session = checked(PersistedSession, {
          accessToken: stored.accessTokenCiphertext && (await decrypt(stored.accessTokenCiphertext)),
          accessTokenExpiresAt: stored.accessTokenExpiresAt,
          refreshToken: await decrypt(stored.refreshTokenCiphertext),
          updatedAt: stored.updatedAt,
        });
        log.info("[auth-debug] auth-session.read", withoutTokens(session));
        return session;
      } catch (error) {
        if (systemErrorCode(error) === "SHELL_UNAVAILABLE") throw error;
        // Missing, damaged, or encrypted on another machine: the user signs in again.
        return null;
      }
    },

    async write(given: PersistedSession): Promise<void> {
      if (!(await secureStorage.isAvailable())) {
        log.warn("[auth] session persistence is skipped because the secure storage is unavailable");
        // An earlier session's tokens must not be found next to this one's account and company.
        return clear();
      }
      const session = checked(PersistedSession, given);
      const stored: z.infer<typeof StoredAuthSession> = {
        accessTokenCiphertext: session.accessToken === null ? null : await encrypt(session.accessToken),
        accessTokenExpiresAt: session.accessTokenExpiresAt,
        refreshTokenCiphertext: await encrypt(session.refreshToken),
        updatedAt: session.updatedAt,
      };
      log.info("[auth-debug] auth-session.write", withoutTokens(session));
      await replaceFile(path, JSON.stringify(stored), { mode: 0o600 });
    },

    clear,
  };
}

function withoutTokens({ accessToken, accessTokenExpiresAt, updatedAt }: PersistedSession) {
  return { hasAccessToken: accessToken !== null, accessTokenExpiresAt, hasRefreshToken: true, updatedAt };
}
