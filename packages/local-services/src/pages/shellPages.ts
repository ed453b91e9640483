import blocked from "../../../../resources/blocked.html?raw";
import welcome from "../../../../resources/direct-welcome.html?raw";
import securityCheck from "../../../../resources/fingerprint-check.html?raw";
import { bytes } from "../http/answers.ts";
import type { Service } from "../http/routing.ts";

/**
 * The first pages of browsers are the application's own files. Their API calls are caught inside the browser. Imported,
 * they are part of the built server, which lies elsewhere.
 */
export const shellPages: Service["routes"] = {
  "GET /security-check": () => resourcePage(securityCheck),
  "GET /welcome": () => resourcePage(welcome),
  "GET /block": () => resourcePage(blocked),
};

function resourcePage(text: string) {
  return bytes(Buffer.from(text), "text/html; charset=utf-8");
}
