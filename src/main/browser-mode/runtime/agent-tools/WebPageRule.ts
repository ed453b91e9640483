import { isAgentBrowsableUrl, websiteOf } from "@korvane/protocol";
import { BrowserToolError, refuse } from "./BrowserToolError.ts";

const NO_WEB_PAGE = "this tab shows no web page; open an http or https address first";
const ELSEWHERE = "the tab shows another website than was seen there, and nothing was done; take a new snapshot";

export function browsableUrl(url: string): string {
  return isAgentBrowsableUrl(url) ? url : refuse("url must be an http or https address");
}

/** Which pages the tools may open, read and work. A script in a local file or in the browser's own pages could do anything. */
export class WebPageRule {
  /** Many hosts lead to the browser server, so its port alone decides. */
  constructor(private readonly browserServerPort: number) {}

  /** Fails for an address that no tool may open. */
  openable(url: string): string {
    return this.isOffLimits(browsableUrl(url)) ? refuse("url leads to a port of the application itself") : url;
  }

  /** For what a tab shows, however it got there. One that is still waiting for its first document has no address. */
  assertWebPage(url: string): void {
    const address = url.replace(/^blob:/, "");
    if (url === "" || (isAgentBrowsableUrl(address) && !this.isOffLimits(address))) return;
    throw new BrowserToolError("TOOL_RUNTIME_ERROR", NO_WEB_PAGE);
  }

  /**
   * A tab can move on between our look at its address and the script's start, so the script looks again. Of all that a
   * page says of itself, `location` is the one thing that it can't make up.
   */
  guarded(expression: string, seenUrl?: string): string {
    const isAtPort = `location.origin.endsWith(":${this.browserServerPort}")`;
    const isOffLimits = `!/^(https?|about|blob|chrome-error):$/.test(location.protocol) || ${isAtPort}`;
    const isElsewhere =
      seenUrl !== undefined && `(location.host || location.href) !== ${JSON.stringify(websiteOf(seenUrl))}`;
    return `if (${isOffLimits}) throw new Error("${NO_WEB_PAGE}");
if (${isElsewhere}) throw new Error("${ELSEWHERE}");\n${expression}`;
  }

  private isOffLimits(url: string): boolean {
    return new URL(url).port === String(this.browserServerPort);
  }
}
