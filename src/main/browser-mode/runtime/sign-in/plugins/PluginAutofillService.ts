import {
  compilePluginAutofillRules,
  matchesPluginLoginPath,
  matchesPluginParentOrigin,
  matchesReviewedPluginAutofillOrigin,
  PluginAutofillFillRequest,
  type PluginAutofillResult,
  type PluginAutofillSummaryResult,
  type ReviewedPluginAutofillRule,
} from "@korvane/protocol";
import type { CredentialGrants, PluginAutofillCall } from "../../../network/server/Registrations.ts";
import type { NativeCdpBrowser } from "../../devtools/NativeCdpBrowser.ts";
import type { PluginAutofillDocument } from "../../devtools/plugin-login/PluginAutofillDocument.ts";
import { type Grant, LaunchGrants, type LaunchGrantsParts } from "./LaunchGrants.ts";

type Browser = Pick<NativeCdpBrowser, "resolvePluginAutofillDocument" | "fillPluginAutofillField">;

export interface PluginAutofillServiceParts extends LaunchGrantsParts {
  getBrowser(storeId: string): Promise<Browser | null | undefined>;
}

type Refusal = Exclude<PluginAutofillResult, { status: "filled" }>;

interface Allowance {
  status: "allowed";
  grant: Grant;
  plugin: Grant["plugins"][number];
  document: PluginAutofillDocument;
  selector: string;
  value: string;
}

const GONE: Refusal = { status: "denied", reason: "INSTANCE_UNAVAILABLE" };
const NO_CREDENTIAL: Refusal = { status: "manual", reason: "CREDENTIAL_UNAVAILABLE" };

/** Decides whether a plugin's login may be filled, and has it filled from here: it never travels to the extension. */
export class PluginAutofillService extends LaunchGrants implements CredentialGrants {
  private readonly getBrowser: PluginAutofillServiceParts["getBrowser"];

  constructor(parts: PluginAutofillServiceParts) {
    super(parts);
    this.getBrowser = parts.getBrowser;
  }

  async requestFill(call: PluginAutofillCall): Promise<PluginAutofillResult> {
    const decision = await this.decide(call);
    if (decision.status !== "allowed") return decision;
    const { grant, document, selector, value } = decision;
    const order = { document, selector, value, ruleFiles: grant.ruleFiles, isCurrent: () => this.isCurrent(grant) };
    const isFilled = await this.getBrowser(grant.scope.storeId)
      .then((browser) => browser?.fillPluginAutofillField(order))
      .catch(() => false);
    if (!this.isCurrent(grant)) return GONE;
    return isFilled ? { status: "filled" } : { status: "manual", reason: "FILL_UNAVAILABLE" };
  }

  /** Which account would be filled; never the password. */
  async requestSummary(call: PluginAutofillCall): Promise<PluginAutofillSummaryResult> {
    const decision = await this.decide(call);
    if (decision.status !== "allowed") return decision;
    if (!this.isCurrent(decision.grant)) return GONE;
    const { pluginId, displayName, credentials } = decision.plugin;
    const account = credentials?.username;
    return account ? { status: "available", pluginId, displayName, account } : NO_CREDENTIAL;
  }

  private async decide({ authorization, origin, body }: PluginAutofillCall): Promise<Allowance | Refusal> {
    const request = PluginAutofillFillRequest.safeParse(body).data;
    if (!request) return { status: "denied", reason: "INVALID_REQUEST" };
    const { launchId, authGeneration, nonce, pluginId, field } = request;
    const grant = this.admit({ launchId, authGeneration, nonce, authorization, origin });
    if (typeof grant === "string") return { status: "denied", reason: grant };
    const rules = compilePluginAutofillRules(grant.ruleFiles).filter((rule) => rule.pluginId === pluginId);
    if (rules.length === 0) return { status: "unsupported", reason: "RULE_UNREVIEWED" };
    const plugin = grant.plugins.find((entry) => entry.pluginId === pluginId);
    if (!plugin?.enabled || !plugin.credentials) return NO_CREDENTIAL;

    const document = await this.findDocument(grant, request, rules).catch(() => null);
    if (!this.isCurrent(grant)) return GONE;
    if (!document || !isAsked(document, grant, request)) return { status: "denied", reason: "DOCUMENT_MISMATCH" };
    const matching = rules.filter((rule) => admitsDocument(rule, document));
    if (matching.length === 0) return { status: "manual", reason: "PAGE_UNREVIEWED" };
    const selector = document.focusedSelector;
    if (!selector || !matching.some(({ selectors }) => selectors[field] === selector)) {
      return { status: "manual", reason: "FIELD_NOT_FOCUSED" };
    }
    const value = plugin.credentials[field];
    return value ? { status: "allowed", grant, plugin, document, selector, value } : NO_CREDENTIAL;
  }

  /** Tries the rules one by one, until one of them knows the focused field. */
  private async findDocument(
    grant: Grant,
    { sender, nonce, pluginId, field }: PluginAutofillFillRequest,
    rules: ReviewedPluginAutofillRule[],
  ): Promise<PluginAutofillDocument | null> {
    const { scope, ruleFiles } = grant;
    const browser = await this.getBrowser(scope.storeId);
    const question = {
      scope,
      sender,
      ruleFiles,
      request: { nonce, pluginId, field },
      isCurrent: () => this.isCurrent(grant),
    };
    let found: PluginAutofillDocument | null = null;
    for (const rule of rules.filter((each) => matchesReviewedPluginAutofillOrigin(each, sender.origin))) {
      const document = await browser?.resolvePluginAutofillDocument({ ...question, selectors: rule.selectors });
      if (document?.focusedSelector && admitsDocument(rule, document)) return document;
      found ??= document ?? null;
    }
    return found;
  }
}

function isAsked(document: PluginAutofillDocument, { scope }: Grant, { sender, nonce }: PluginAutofillFillRequest) {
  const expected = { ...scope, ...sender, proofNonce: nonce };
  return Object.entries(expected).every(([key, value]) => Reflect.get(document, key) === value);
}

function admitsDocument(rule: ReviewedPluginAutofillRule, { url, origin, frameId, parent }: PluginAutofillDocument) {
  const address = new URL(url);
  if (address.origin !== origin || !matchesReviewedPluginAutofillOrigin(rule, origin)) return false;
  if (!matchesPluginLoginPath(rule, address.pathname)) return false;
  if (rule.frameIds.includes(frameId)) return true;
  if (frameId === 0 || !parent) return false;
  return matchesPluginParentOrigin(rule, parent.origin) && new URL(parent.url).origin === parent.origin;
}
