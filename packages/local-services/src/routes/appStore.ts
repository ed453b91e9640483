import { bytes, json, Refusal } from "../http/answers.ts";
import { type Call, forMember, type MemberCall, type Service } from "../http/routing.ts";
import type { Application } from "../state.ts";
import { lookUp } from "../World.ts";
import { listAccountsOfKind } from "./applicationAccounts.ts";

const PICTURES_PATH = "/dunmere-oauth/pictures";

export const appStoreService: Service = {
  name: "appstore",
  host: "api",
  routes: {
    "GET /dunmere-oauth/api/client/app/list": forMember(listApplications),
    "GET /dunmere-oauth/api/client/app/*": forMember(describeApplication),
    "POST /dunmere-oauth/api/client/accounts/*/list": forMember(listAccountsOfKind),
    [`GET ${PICTURES_PATH}/*.svg`]: drawPicture,
  },
};

function listApplications(call: MemberCall) {
  const data = Object.entries(applicationsOf(call)).map(([appCode, application]) => ({
    ...outlineOf(appCode, application),
    appType: application.appType,
    isMine: application.userAppStatus === "authorized",
  }));
  return json({ code: 200, data });
}

function describeApplication(call: MemberCall) {
  const appCode = decodeURIComponent(call.wildcards[0] ?? "");
  const application = lookUp(applicationsOf(call), appCode);
  if (!application) throw new Refusal(404, "NOT_FOUND", "There is no such application.");
  const { introduction, toolkitSlug, tools, skills, templates } = application;
  const introImages = application.introImages.map((caption, sortOrder) => ({
    url: `${call.world.origin("api")}${PICTURES_PATH}/${encodeURIComponent(caption)}.svg`,
    sortOrder,
  }));
  const details = { introduction, introImages, toolkitSlug, tools, skills, templates, templateCount: templates.length };
  return json({ code: 200, data: { ...outlineOf(appCode, application), ...details } });
}

const applicationsOf = ({ world, member }: MemberCall) => lookUp(world.state.applications, member.company) ?? {};

function outlineOf(appCode: string, application: Application) {
  const { appId, appName, summary, description, bizCategory, authProvider, userAppStatus, tools, skills } = application;
  return {
    appId,
    appCode,
    appName,
    summary,
    description,
    iconUrl: null,
    bizCategory,
    authProvider,
    userAppStatus,
    toolCount: tools.length,
    skillCount: skills.length,
    connection_status: userAppStatus === "authorized" ? "connected" : "pending",
  };
}

/** Stands in for a screenshot. */
function drawPicture({ wildcards: [caption = ""] }: Call) {
  const text = decodeURIComponent(caption).replace(/[<&]/g, "");
  const picture = `<svg xmlns="http://www.w3.org/2000/svg" width="960" height="540">
    <rect width="960" height="540" fill="#f4f4f5"/>
    <text x="480" y="284" text-anchor="middle" font-family="sans-serif" font-size="40" fill="#52525b">${text}</text>
  </svg>`;
  return bytes(Buffer.from(picture), "image/svg+xml");
}
