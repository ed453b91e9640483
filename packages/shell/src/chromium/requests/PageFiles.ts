import { createHash } from "node:crypto";
import { readFile } from "node:fs/promises";
import { extname, join, resolve, sep } from "node:path";
import type { ShellConfig } from "../../api/shell.ts";
import { contentTypeOf } from "../../previews/contentTypeOf.ts";
import { PREVIEW_ORIGIN_META } from "../previewOriginMeta.ts";

export type PageFile =
  { ok: true; headers: Record<string, string>; body: Buffer } | { ok: false; status: number; error: string };

/** The files of the page origin: what was built, with the content policy and the pages' settings put in. */
export class PageFiles {
  private readonly folder: string;
  private readonly policy: string;
  /** Without the previews' origin, which each launch has anew. */
  private readonly lastingPolicy: string;
  private readonly head: string;

  constructor(config: Pick<ShellConfig, "pagesDir" | "contentPolicy" | "pageData">, previewOrigin: string) {
    this.folder = resolve(config.pagesDir);
    const policyWith = (previews: string) =>
      config.contentPolicy.replace(/\s+/g, " ").replace(/(?<= )preview:(?=[ ;]|$)/g, previews);
    this.policy = policyWith(previewOrigin);
    this.lastingPolicy = policyWith("");
    const settings = JSON.stringify(config.pageData).replaceAll("<", "\\u003c");
    this.head =
      `<meta name="${PREVIEW_ORIGIN_META}" content="${previewOrigin}">` +
      `<script type="application/json" id="settings">${settings}</script>`;
  }

  /** Stands in the address of what the browser keeps, so that it never keeps an old policy with it. */
  get policyDigest(): string {
    return createHash("sha256").update(this.lastingPolicy).digest("hex").slice(0, 16);
  }

  async readLasting(pathname: string): Promise<PageFile> {
    const file = await this.read(pathname);
    if (file.ok) file.headers["content-security-policy"] = this.lastingPolicy;
    return file;
  }

  async read(pathname: string): Promise<PageFile> {
    try {
      const path = join(this.folder, decodeURIComponent(pathname));
      if (!path.startsWith(this.folder + sep))
        return { ok: false, status: 403, error: `${pathname} is not a page file` };
      const bytes = await readFile(path);
      const isPage = extname(path) === ".html";
      const headers = {
        "content-type": isPage ? "text/html; charset=utf-8" : contentTypeOf(path),
        // Workers take their policy from their own script's answer.
        "content-security-policy": this.policy,
        // What an embedded page does by itself takes the keys from nobody.
        "permissions-policy": "focus-without-user-activation=(self)",
      };
      return { ok: true, headers, body: isPage ? Buffer.from(this.withHead(bytes.toString())) : bytes };
    } catch (error) {
      return { ok: false, status: 404, error: `${pathname} could not be read: ${String(error)}` };
    }
  }

  /** Before the page's own scripts, and behind the doctype, without which the page would be laid out the old way. */
  private withHead(html: string): string {
    const opening = /<head(\s[^>]*)?>/i.exec(html) ?? /<!doctype[^>]*>/i.exec(html);
    const at = opening ? opening.index + opening[0].length : 0;
    return html.slice(0, at) + this.head + html.slice(at);
  }
}
