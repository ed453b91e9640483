import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Programs } from "../desktop/Programs.ts";

const TIMEOUT_MS = 10_000;

interface SchemeHandler {
  scheme: string;
  appName: string;
  command: string[];
}

/** Writes a desktop entry into `folder` and makes it the scheme's default. Throws when that fails. */
export function registerUrlScheme(
  programs: Programs,
  folder: string,
  { scheme, appName, command }: SchemeHandler,
): void {
  if (!/^[a-z][a-z0-9+.-]*$/i.test(scheme)) throw new TypeError(`"${scheme}" is not a URL scheme.`);
  programs.require("xdg-mime");
  const fileName = `${scheme}-url-handler.desktop`;
  const mimeType = `x-scheme-handler/${scheme}`;
  const lines = [
    "[Desktop Entry]",
    "Type=Application",
    `Name=${escapeValue(appName)}`,
    `Exec=${escapeValue(command.map(quoteArgument).join(" "))} %u`,
    "NoDisplay=true",
    `MimeType=${mimeType};`,
  ];
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, fileName), `${lines.join("\n")}\n`);
  const { status, stderr } = programs.runSync("xdg-mime", ["default", fileName, mimeType], TIMEOUT_MS);
  if (status !== 0) throw new Error(`xdg-mime failed: ${stderr}`);
}

/** Quotes only where it must: outside the big desktops, xdg-open reads the line without knowing about quotes. */
function quoteArgument(argument: string): string {
  if (/^[\p{L}\p{N}_./:=+@,-]+$/u.test(argument)) return argument;
  return `"${argument.replace(/["`$\\]/g, "\\$&").replaceAll("%", "%%")}"`;
}

function escapeValue(value: string): string {
  return value.replaceAll("\\", "\\\\").replaceAll("\n", "\\n").replaceAll("\r", "\\r");
}
