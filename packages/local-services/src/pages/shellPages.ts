import { readFileSync } from "node:fs";
import { bytes } from "../http/answers.ts";
import type { Service } from "../http/routing.ts";

const RESOURCES = new URL("../../../../resources/", import.meta.url);

/** The first pages of browsers are the application's own files. Their API calls are caught inside the browser. */
export const shellPages: Service["routes"] = {
  "GET /security-check": () => resourcePage("fingerprint-check.html"),
  "GET /welcome": () => resourcePage("direct-welcome.html"),
  "GET /block": () => resourcePage("blocked.html"),
};

function resourcePage(name: string) {
  return bytes(readFileSync(new URL(name, RESOURCES)), "text/html; charset=utf-8");
}
