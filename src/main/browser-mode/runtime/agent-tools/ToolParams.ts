import { isAgentBrowsableUrl, isPlainObject } from "@korvane/protocol";
import type { MouseButton } from "../devtools/pages/handling/inputEvents.ts";
import { BrowserToolError } from "./BrowserToolError.ts";

/** A call's parameters. A value of the wrong type counts as absent: "3" is no number. */
export class ToolParams {
  readonly record: Record<string, unknown>;

  constructor(given: unknown) {
    this.record = isPlainObject(given) ? given : {};
  }

  string(name: string): string | undefined {
    const value = this.record[name];
    return typeof value === "string" ? value : undefined;
  }

  number(name: string): number | undefined {
    const value = this.record[name];
    return typeof value === "number" && Number.isFinite(value) ? value : undefined;
  }

  flag(name: string): boolean {
    return this.record[name] === true;
  }

  requiredString(name: string): string {
    return this.string(name) || refuse(`${name} is required`);
  }

  requiredNumber(name: string): number {
    return this.number(name) ?? refuse(`${name} is required`);
  }

  mouseButton(): MouseButton {
    const button = this.string("button") ?? "left";
    if (button === "left" || button === "middle" || button === "right") return button;
    return refuse("button must be left, middle or right");
  }
}

export function browsableUrl(url: string): string {
  return isAgentBrowsableUrl(url) ? url : refuse("url must be an http or https address");
}

export function refuse(message: string): never {
  throw new BrowserToolError("TOOL_PARAM_INVALID", message);
}
