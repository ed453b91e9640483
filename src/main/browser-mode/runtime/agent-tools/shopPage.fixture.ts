import { afterAll, beforeAll, expect } from "vitest";
import { startBrowserRuntime } from "../browserRuntime.fixture.ts";
import { type HeadlessBrowser, launchHeadlessBrowser } from "../devtools/testing/headlessBrowser.fixture.ts";
import { type LocalSites, serveLocalSites } from "../devtools/testing/localSites.fixture.ts";

const FORM = `<title>Form</title><body style="height: 3000px">Hello
  <form onsubmit="did.push(field.value); return false"><input id="field"></form>
  <button onclick="did.push('click')">Go</button><script>did = []</script>`;

export const component = (given: string, drawn: string, attributes = "") =>
  `<x-part ${attributes}><template shadowrootmode="open">${drawn}</template>${given}</x-part>`;

export let chromium: HeadlessBrowser;
export let sites: LocalSites;

/** One browser for all tests of a file. */
export function shareBrowser(): void {
  beforeAll(async () => {
    sites = await serveLocalSites();
    chromium = await launchHeadlessBrowser(sites.flags);
  });
  afterAll(async () => {
    await chromium.stop();
    sites.close();
  });
}

/** The agent with a shop's page in front of it. */
export async function onForm(html = FORM) {
  const runtime = startBrowserRuntime(chromium.browser);
  const agent = runtime.connect();
  const evaluate = (expression: string) => agent.ask("browser_evaluate", { expression, isLook: true });
  await agent.ask("browser_navigate", { url: sites.serve("https://shop.test/form", html) });
  await expect.poll(() => evaluate("document.readyState")).toBe("complete");
  return { ...runtime, ...agent, evaluate };
}
