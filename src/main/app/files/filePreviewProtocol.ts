import { encodingOf } from "@korvane/protocol";
import type { Images, Previews } from "@korvane/shell";
import { filePathOfUrl } from "./filePathOfUrl.ts";
import { readFirstBytes } from "./readBytes.ts";
import { notePart, showsPage } from "./webPageParts.ts";

const THUMBNAIL_PIXELS = 664;
/** They know a page's own word for its charset only from this many first bytes. */
const WHERE_BROWSERS_LOOK = 1024;

/** Answers "file-preview://local…" from the disk. The shell decides who may ask and who may read the answer. */
export function registerFilePreviewProtocol({ previews, images }: { previews: Previews; images: Images }): void {
  previews.handle(async (request, frame) => {
    const url = new URL(request.url);
    const path = (url.pathname.length > 1 ? filePathOfUrl(url) : url.searchParams.get("path")) ?? "";
    if (!path) return new Response("Missing path", { status: 400 });
    if (url.searchParams.get("thumbnail") === "video") return videoThumbnail(images, path);

    const response = await previews.fetchFile(path, request);
    const isPage = isWholeHtmlPage(path, request, response);
    // The frame keeps its page: the viewer around it opens any other file in a tab.
    if (!isPage && showsPage(frame) && request.headers.get("sec-fetch-dest") === "iframe")
      return new Response(null, { status: 204 });
    await notePart(path, frame, isPage);
    if (isPage || response.headers.get("content-type") === "text/plain") await nameCharset(response, path);
    if (!isPage) return response;
    return withLoadableImages(response, path, request, previews);
  });
}

async function videoThumbnail(images: Images, path: string): Promise<Response> {
  const image = await images.thumbnail(path, THUMBNAIL_PIXELS, THUMBNAIL_PIXELS).catch(() => null);
  if (!image || image.isEmpty()) return new Response(null, { status: 422 });
  return new Response(new Uint8Array(image.toPng()), { headers: { "Content-Type": "image/png" } });
}

function isWholeHtmlPage(path: string, request: Request, response: Response): boolean {
  return (
    request.method === "GET" &&
    !request.headers.has("range") &&
    response.status === 200 &&
    /\.html?$/i.test(path) &&
    /^text\/html/i.test(response.headers.get("content-type") ?? "")
  );
}

/** Browsers take a text for Western when neither it nor its server names the encoding. */
async function nameCharset(response: Response, path: string): Promise<void> {
  const start = await readFirstBytes(path, 64 * 1024).catch(() => Buffer.alloc(0));
  const namesItself = /<meta[^>]+charset/i.test(start.toString("latin1", 0, WHERE_BROWSERS_LOOK));
  const type = response.headers.get("content-type")?.replace(/;.*/, "");
  if (!namesItself) response.headers.set("Content-Type", `${type}; charset=${encodingOf(start)}`);
}

async function withLoadableImages(
  response: Response,
  path: string,
  request: Request,
  previews: Previews,
): Promise<Response> {
  // The HTML parser is large, and most runs never preview a page.
  const { mayNameLocalImages, rewriteHtmlImageSources } = await import("./rewriteHtmlImageSources.ts");
  const { body } = await previews.fetchFile(path, request);
  if (!response.body || !body || !(await mayNameLocalImages(body))) return response;

  const { status, statusText, headers } = response;
  const page = response.body.pipeThrough(rewriteHtmlImageSources((address) => previews.loadable(address)));
  const rewritten = new Response(page, { status, statusText, headers });
  for (const name of ["content-length", "etag"]) rewritten.headers.delete(name);
  return rewritten;
}
