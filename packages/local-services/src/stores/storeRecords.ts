import type { ManagedPasskey } from "@korvane/protocol";

export interface Store {
  company: string;
  name: string;
  platform: string;
  site: string;
  loginUrl: string;
  loginAccount: string;
  loginPassword: string;
  oneTimeCode: string | null;
  allowedDomains: string[];
  /** It stays in the list all the same. */
  accessRefused: boolean;
  /** With the plugin come its login rules and an account for it. */
  hasDemoPlugin: boolean;
  envs: Record<string, StoreEnv>;
}

export interface StoreEnv {
  launchable: boolean;
  ip: { id: string; address: string; region: string; expiresAt: number } | null;
  concurrencyLimit: number;
  /** Sessions on other computers, which never end. */
  colleagueSessions: number;
  cookies: { cookies: unknown[]; updatedAt: string } | null;
  passkeys: { passkey: ManagedPasskey; status: "managed" | "invalid" }[];
  fingerprintBaseline?: Record<string, unknown>;
  selfCheck?: { id: string; status: "passed" | "failed"; items: { key: string; ok: boolean; detail?: string }[] };
}

export interface RuntimeSession {
  store: string;
  env: string;
  account: string;
  /** Of its start or its last heartbeat. */
  seenAt: number;
  /** When each token for the point of presence expires. */
  proxyTokens: Record<string, number>;
}
