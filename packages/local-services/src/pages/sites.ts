import { existsSync, readFileSync } from "node:fs";
import { bytes, NO_CONTENT } from "../http/answers.ts";
import type { Service } from "../http/routing.ts";
import { marketplaceSite } from "../marketplace/marketplaceSite.ts";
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

const WEBSITE_TITLES = { download: "Download", help: "Help", terms: "Terms of Service", privacy: "Privacy Policy" };

/**
 * The web console, the authorization page, the website, the marketplace and the first pages of browsers.
 */
export function createSites({ fontFile, boardTemplatesDir = "" }: SiteFiles): Service[] {
  const font = () => (fontFile && existsSync(fontFile) ? bytes(readFileSync(fontFile), "font/woff2") : NO_CONTENT);
  const websitePages = Object.entries(WEBSITE_TITLES).map(([name, title]) => [
    `GET /*/${name}/`,
    () => page(title, html`<p>This page stands in for the website.</p>`),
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
        [`GET ${HANDOFF_PATH}`]: ({ world, request }) => followHandoff(world, request.url),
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
