import { existsSync, readFileSync } from "node:fs";
import { bytes, NO_CONTENT } from "../http/answers.ts";
import type { Call, Service } from "../http/routing.ts";
import { marketplaceSite } from "../marketplace/marketplaceSite.ts";
import { readerOf } from "../reader.ts";
import { authorizationSite } from "./authorizationPage.ts";
import { showBoard, templatePreview } from "./board/showBoard.ts";
import { followHandoff, forConsoleMember, showConsolePage } from "./handoff.ts";
import { followLink, showLinks } from "./linksPage.ts";
import { FONT_PATH, html, page } from "./page.ts";
import { shellPages } from "./shellPages.ts";
import { continueSignIn, showSignIn } from "./signInPage.ts";

export const SIGN_IN_PATH = "/auth/login";
export const HANDOFF_PATH = "/desktop/handoff";

/** Files of the application that its sites share. Without them pages use the system's font, and show a sample board. */
export interface SiteFiles {
  fontFile?: string;
  boardTemplatesDir?: string;
}

const WEBSITE_TITLES = {
  download: ["Download", "下载"],
  help: ["Help", "帮助"],
  terms: ["Terms of Service", "服务条款"],
  privacy: ["Privacy Policy", "隐私政策"],
} as const;

/**
 * The web console, the authorization page, the website, the marketplace and the first pages of browsers.
 */
export function createSites({ fontFile, boardTemplatesDir = "" }: SiteFiles): Service[] {
  const font = () => (fontFile && existsSync(fontFile) ? bytes(readFileSync(fontFile), "font/woff2") : NO_CONTENT);
  const websitePages = Object.entries(WEBSITE_TITLES).map(([name, [english, chinese]]) => [
    `GET /*/${name}/`,
    (call: Call) => {
      const reader = readerOf(call);
      const notice = reader.say("This page stands in for the website.", "此页面代替正式网站。");
      return page(reader, reader.say(english, chinese), html`<p>${notice}</p>`);
    },
  ]);
  return [
    {
      name: "console",
      host: "console",
      routes: {
        [`GET ${FONT_PATH}`]: font,
        [`GET ${SIGN_IN_PATH}`]: showSignIn,
        [`POST ${SIGN_IN_PATH}`]: continueSignIn,
        "GET /links": showLinks,
        "POST /links": followLink,
        [`GET ${HANDOFF_PATH}`]: (call) => followHandoff(call.world, call.request.url, readerOf(call)),
        "GET /bi/templates/*": forConsoleMember(templatePreview(boardTemplatesDir)),
        "GET /bi/*/*": forConsoleMember(showBoard),
        "GET /*": forConsoleMember(showConsolePage),
      },
    },
    { ...authorizationSite, routes: { [`GET ${FONT_PATH}`]: font, ...authorizationSite.routes } },
    { ...marketplaceSite, routes: { [`GET ${FONT_PATH}`]: font, ...marketplaceSite.routes } },
    { name: "website", host: "api", routes: { [`GET ${FONT_PATH}`]: font, ...Object.fromEntries(websitePages) } },
    { name: "shell", host: "shell", routes: { [`GET ${FONT_PATH}`]: font, ...shellPages } },
  ];
}
