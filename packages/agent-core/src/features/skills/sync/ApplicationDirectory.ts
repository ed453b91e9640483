/*
 * Fetches the member's applications from the App Store and turns their details into skill offers.
 * Both requests go through one private method, which builds the address, checks the envelope and
 * the record inside it, and throws a readable error on failure. Callers first take the list of
 * authorized applications, then ask for the offer of each. The skill files themselves are written
 * here from names and descriptions.
 */
import { type Check, check, nonBlankText, nonEmptyText, openRecord, z } from "@korvane/protocol";
import { uniqBy } from "es-toolkit";
import type { CloudClient } from "../../../ground/context/CloudClient.ts";
import { SKILL_DOCUMENT, skillDocument } from "../skillDocument.ts";
import { isApplicationSource } from "../skillSources.ts";
import type { OfferedSkill, SkillOffer } from "./SkillOffer.ts";

/**
 * The answer carries a code of its own beside the HTTP status, and 200 is the one value taken as
 * success. Data stays unchecked here, because its shape depends on the request.
 */
const Envelope = openRecord({ code: z.number(), message: z.string().nullish(), data: z.unknown().optional() });

const ListedApplication = openRecord({
  appCode: nonBlankText,
  userAppStatus: z.string(),
  skillCount: z.number().nullish(),
});
export type ListedApplication = z.infer<typeof ListedApplication>;

const ApplicationSkill = openRecord({
  skillCode: nonEmptyText,
  skillName: z.string(),
  description: z.string().nullish(),
  sha256: z.string(),
});
type ApplicationSkill = z.infer<typeof ApplicationSkill>;

const ApplicationDetail = openRecord({
  appName: z.string(),
  userAppStatus: z.string(),
  skills: z.array(ApplicationSkill),
});

/** Asks the App Store which applications the member may use, and which skills they bring. */
export class ApplicationDirectory {
  constructor(
    private readonly cloud: CloudClient,
    private readonly gatewayOrigin: string | undefined,
  ) {}

  /** An application that calls itself "personal", say, is left out: it would take over another source's skills. */
  async authorized(signal: AbortSignal): Promise<ListedApplication[]> {
    const applications = await this.#get("list", z.array(ListedApplication), signal);
    const authorized = applications.filter(({ userAppStatus }) => userAppStatus === "authorized");
    // A code listed twice counts once, so that no source gets two offers in the same run.
    return uniqBy(authorized, ({ appCode }) => appCode).filter(({ appCode }) => isApplicationSource(appCode));
  }

  async offerOf(source: string, signal: AbortSignal): Promise<SkillOffer> {
    // An address takes these as steps, however they are encoded.
    if (source === "." || source === "..") throw new Error(`"${source}" can't be an application's code`);
    // Encoding keeps a code within one step of the address: "../x" is sent as "..%2Fx".
    const { appName, userAppStatus, skills } = await this.#get(encodeURIComponent(source), ApplicationDetail, signal);
    // Losing the authorization is an answer, not a failure, so it comes back as an offer that lets
    // the caller remove the skills.
    if (userAppStatus !== "authorized") return { source, state: "withdrawn" };
    // When a skill code is repeated, the first entry is kept.
    const distinct = uniqBy(skills, ({ skillCode }) => skillCode);
    return { source, state: "open", skills: distinct.map((skill) => offeredSkill(skill, appName, source)) };
  }

  async #get<Data>(path: string, record: Check<Data>, signal: AbortSignal): Promise<Data> {
    if (!this.gatewayOrigin) throw new Error("No address is set for the App Store");
    const url = `${this.gatewayOrigin.replace(/\/+$/, "")}/dunmere-oauth/api/client/app/${path}`;
    const response = await this.cloud.fetch(url, { reason: "skill-sync", signal }).catch((cause: unknown) => {
      // All that fetch itself says is "fetch failed".
      throw cause instanceof TypeError ? new Error("The App Store can't be reached", { cause }) : cause;
    });
    // A body that isn't JSON becomes undefined and fails the check without throwing, which lets
    // the HTTP status below give the more useful error.
    const envelope = check(Envelope, await response.json().catch(() => undefined));
    if (!response.ok) throw new Error(`The App Store answered with status ${response.status}`);
    if (envelope.ok && envelope.value.code !== 200) {
      throw new Error(envelope.value.message?.trim() || "App Store request failed");
    }
    // A malformed envelope hands false to the check. Neither an array nor an object schema accepts
    // that, so it ends in the same "can't be read" error as malformed data.
    const data = check(record, envelope.ok && envelope.value.data);
    if (!data.ok) throw new Error("The App Store's answer can't be read");
    return data.value;
  }
}

/** The App Store describes a skill but has no file for it. */
function offeredSkill(skill: ApplicationSkill, appName: string, appCode: string): OfferedSkill {
  const { skillCode: code, skillName, sha256 } = skill;
  // Blank texts fall back step by step: an empty name with code "a" gives the title "a", and a
  // missing description then becomes "a" too.
  const title = skillName.trim() || code;
  const description = skill.description?.trim() || title;
  const body = `# ${title}\n\n${description}\n\nUse the tools and data of the application ${appName} (${appCode}) for this.`;
  // The digest is the App Store's own and isn't computed from the text built here, so a new
  // application name alone doesn't make a new version.
  return { code, sha256, files: { [SKILL_DOCUMENT]: skillDocument(code, description, body) } };
}
