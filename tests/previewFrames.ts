import { FILE_PREVIEW_ORIGIN } from "@korvane/protocol";
import { PREVIEW_ORIGIN_META } from "../packages/shell/src/chromium/previewOriginMeta.ts";
import type { Korvane } from "./launchKorvane.ts";

/** The address under which the page's viewers would load the file. */
export async function loadableAddressOf({ page }: Korvane, path: string): Promise<string> {
  const { previewUrl } = await page.call("filePreviewAPI.stat", path);
  const readMeta = (name: string) => document.querySelector(`meta[name="${name}"]`)?.getAttribute("content");
  return previewUrl.replace(FILE_PREVIEW_ORIGIN, await page.evaluate(readMeta, PREVIEW_ORIGIN_META));
}

/** Shows the address in a frame of the application's page, and gives the first message that the frame posts. */
export function messageFromFrame({ page }: Korvane, address: string, sandbox?: string): Promise<unknown> {
  return page.evaluate(
    (attributes: object) =>
      new Promise((resolve) => {
        addEventListener("message", ({ data }) => resolve(data), { once: true });
        document.body.append(Object.assign(document.createElement("iframe"), attributes));
      }),
    { ...(sandbox && { sandbox }), src: address },
  );
}
