import { randomBytes, timingSafeEqual } from "node:crypto";
import {
  KORVANE_BROWSER_EXTENSION_ID,
  KORVANE_BROWSER_EXTENSION_ORIGIN,
  PluginAutofillNonce,
  PluginAutofillScope,
} from "@korvane/protocol";
import type { RuntimeCredentialRequest } from "../../../network/server/Registrations.ts";
import type { PluginAutofillInstance, PluginAutofillRegistration, PluginGrants } from "../../stores/StoreSignIn.ts";

export interface Grant extends Pick<PluginAutofillRegistration, "plugins" | "ruleFiles"> {
  scope: PluginAutofillScope;
  bearerToken: string;
  expiresAt: number;
  nonces: Set<string>;
}

export interface GrantClaim extends Partial<PluginAutofillScope> {
  launchId: string;
  authorization?: string;
  origin?: string;
  nonce: string;
}

export interface LaunchGrantsParts {
  now(): number;
  /** A logout makes it false before the stores have begun to close. */
  isScopeCurrent(scope: PluginAutofillScope): boolean;
}

type Denial = "INVALID_REQUEST" | "INSTANCE_UNAVAILABLE" | "ORIGIN_MISMATCH" | "REPLAYED_REQUEST";

const TOKEN_LIFETIME_MS = 300_000;
const MAX_NONCES = 512;

/** One grant for each running store: the token by which our extension of that launch asks for logins. */
export class LaunchGrants implements PluginGrants {
  private readonly byLaunch = new Map<string, Grant>();

  constructor(private readonly parts: LaunchGrantsParts) {}

  registerInstance({ plugins, ruleFiles, ...given }: PluginAutofillRegistration): PluginAutofillInstance {
    const scope = PluginAutofillScope.parse(given);
    for (const { scope: other } of this.byLaunch.values()) {
      if (other.companyId === scope.companyId && other.storeId === scope.storeId) this.revokeInstance(other.launchId);
    }
    return this.issue({ scope, plugins, ruleFiles });
  }

  /** Also one that has expired. The old grant's fills stop at their next step. */
  renewInstance(launchId: string): PluginAutofillInstance | null {
    const grant = this.byLaunch.get(launchId);
    return grant ? this.issue(grant) : null;
  }

  revokeInstance(launchId: string): void {
    this.byLaunch.delete(launchId);
  }

  isCurrent(grant: Grant): boolean {
    const { now, isScopeCurrent } = this.parts;
    return this.byLaunch.get(grant.scope.launchId) === grant && now() < grant.expiresAt && isScopeCurrent(grant.scope);
  }

  /** Uses up the nonce. The order of the refusals decides what a caller may learn. */
  admit(claim: GrantClaim): Grant | Denial {
    const grant = this.find(claim);
    if (typeof grant === "string") return grant;
    if (grant.nonces.has(claim.nonce) || grant.nonces.size >= MAX_NONCES) return "REPLAYED_REQUEST";
    grant.nonces.add(claim.nonce);
    return grant;
  }

  authorizeRuntimeRequest(request: RuntimeCredentialRequest) {
    const grant = isWellFormed(request) ? this.admit(request) : "INVALID_REQUEST";
    if (typeof grant === "string") return { status: "denied", reason: grant } as const;
    return { status: "authorized", scope: grant.scope } as const;
  }

  /** For a request that was authorized earlier. */
  isRuntimeRequestCurrent(request: RuntimeCredentialRequest): boolean {
    const grant = this.find(request);
    return isWellFormed(request) && typeof grant !== "string" && grant.nonces.has(request.nonce);
  }

  private find(claim: GrantClaim): Grant | Denial {
    const grant = this.byLaunch.get(claim.launchId);
    if (!grant || !this.isCurrent(grant)) return "INSTANCE_UNAVAILABLE";
    const { scope, bearerToken } = grant;
    // A request for a fill names neither.
    const { companyId = scope.companyId, storeId = scope.storeId, authGeneration, authorization = "", origin } = claim;
    const isOfLaunch =
      companyId === scope.companyId && storeId === scope.storeId && authGeneration === scope.authGeneration;
    if (!isOfLaunch || !isSameSecret(authorization, `Bearer ${bearerToken}`)) return "INSTANCE_UNAVAILABLE";
    return origin === undefined || origin === KORVANE_BROWSER_EXTENSION_ORIGIN ? grant : "ORIGIN_MISMATCH";
  }

  private issue({ scope, plugins, ruleFiles }: Pick<Grant, "scope" | "plugins" | "ruleFiles">): PluginAutofillInstance {
    const bearerToken = randomBytes(32).toString("base64url");
    const instance = { scope, bearerToken, expiresAt: this.parts.now() + TOKEN_LIFETIME_MS, ruleFiles };
    this.byLaunch.set(scope.launchId, { ...instance, plugins, nonces: new Set() });
    return instance;
  }
}

function isWellFormed({ authorization, origin, extensionId, nonce, ...scope }: RuntimeCredentialRequest): boolean {
  const isValid = PluginAutofillScope.safeParse(scope).success && PluginAutofillNonce.safeParse(nonce).success;
  return isValid && extensionId === KORVANE_BROWSER_EXTENSION_ID;
}

function isSameSecret(given: string, expected: string): boolean {
  const [a, b] = [Buffer.from(given), Buffer.from(expected)];
  return a.length === b.length && timingSafeEqual(a, b);
}
