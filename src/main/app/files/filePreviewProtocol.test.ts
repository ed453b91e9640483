/*
 * Registers the preview protocol on a test shell and calls its handler directly with requests,
 * without a browser. The first tests look at whole answers: status, headers and body for pages,
 * texts, ranges and missing files. The last ones leave the protocol out and feed the image
 * rewriter a stream, to control how a page is cut into pieces and whether it ever ends.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { toFilePreviewPathUrl, toFilePreviewQueryUrl, toVideoThumbnailUrl } from "@korvane/protocol";
import { createTestShell } from "@korvane/shell/testing";
import { chunk } from "es-toolkit";
import { expect, test, vi } from "vitest";
import { temporaryFolder } from "../temporaryFolder.fixture.ts";
import { filePathOfUrl } from "./filePathOfUrl.ts";
import { registerFilePreviewProtocol } from "./filePreviewProtocol.ts";
import { rewriteHtmlImageSources } from "./rewriteHtmlImageSources.ts";

function setUp(content: string | Buffer) {
  const shell = createTestShell();
  // The spy keeps the handler that registration passes in, and request() calls it from there.
  const handle = vi.spyOn(shell.previews, "handle").mockImplementation(() => {});
  registerFilePreviewProtocol(shell);
  // A space, "#", "%", Chinese characters and a capital extension: the address has to escape the
  // name properly, and a page must be recognised in any case.
  const path = join(temporaryFolder(), "季度 #1 100%.HTM");
  writeFileSync(path, content);
  return {
    path,
    request: async (url: string, init?: RequestInit, frame = "") =>
      handle.mock.lastCall?.[0](new Request(url, init), frame),
  };
}

test("both forms of address serve the file, whole or in part", async () => {
  const { path, request } = setUp("0123456789");
  // A path in the address wins over the one in the query.
  expect(await (await request(`${toFilePreviewPathUrl(path)}?path=/etc/passwd`))?.text()).toBe("0123456789");
  // Both ends of a range count: bytes 2 to 4 are three characters.
  const part = await request(toFilePreviewQueryUrl(path), { headers: { range: "bytes=2-4" } });
  expect([part?.status, await part?.text()]).toEqual([206, "234"]);
  expect((await request("file-preview://local"))?.status).toBe(400);
  expect((await request(toFilePreviewQueryUrl(`${path}.gone`)))?.status).toBe(404);
  // No thumbnail can be made of an HTML file, and that is answered with 422 instead of an
  // exception.
  expect((await request(toVideoThumbnailUrl(path)))?.status).toBe(422);
  expect(filePathOfUrl(new URL(toFilePreviewPathUrl("C:\\My Shop\\a.html")))).toBe("C:/My Shop/a.html");
});

test("a page is rewritten only when it is UTF-8", async () => {
  const page = '\uFEFF<img src="file:///a.png">';
  const text = setUp(page);
  const rewritten = await text.request(toFilePreviewPathUrl(text.path));
  // Rewriting changes the length, so the old number would be wrong.
  expect(rewritten?.headers.has("content-length")).toBe(false);
  expect(await rewritten?.text()).toMatch(/^<img src="https:.*\?path=%2Fa\.png">$/);

  // The single byte 0xff is invalid in UTF-8, so the page has to come back byte for byte,
  // including its mark at the start.
  const bytes = Buffer.concat([Buffer.from(page), Buffer.of(0xff)]);
  const binary = setUp(bytes);
  expect(await (await binary.request(toFilePreviewPathUrl(binary.path)))?.arrayBuffer()).toEqual(
    new Uint8Array(bytes).buffer,
  );
});

// The main process reads it, and everybody would wait for minutes.
test("a page with long runs of white space is served at once", async () => {
  // Twenty runs of 60,000 spaces. A pattern that tries again from each space would need time that
  // grows with the square of a run.
  const page = `<img src=${" ".repeat(60_000)}a.png>`.repeat(20);
  const { path, request } = setUp(page);
  expect(await (await request(toFilePreviewPathUrl(path)))?.text()).toBe(page);
});

// The last page names its charset itself, so the header must add none, which is the null.
test.each([
  ["<p>店铺</p>", "utf-8"],
  [Buffer.from("<p>\xb5\xea\xc6\xcc</p>", "latin1"), "gb18030"],
  ["<meta charset='gbk'><p>店铺</p>", null],
])("a page that names no charset is served with its own: %s", async (content, charset) => {
  const { path, request } = setUp(content);
  const type = (await request(toFilePreviewPathUrl(path)))?.headers.get("content-type") ?? "";
  expect(/charset=(.*)/.exec(type)?.[1] ?? null).toBe(charset);
});

test("a frame keeps its page when a link in it leads to another file, and shows a text that lies in it", async () => {
  const { path, request } = setUp("<p>Stock</p>");
  const notes = `${path}.txt`;
  writeFileSync(notes, "店铺");
  const go = async (to: string, frame: string) => {
    const answer = await request(toFilePreviewPathUrl(to), { headers: { "sec-fetch-dest": "iframe" } }, frame);
    return [answer?.status, answer?.headers.get("content-type")];
  };
  // Status 204 makes a browser stay where it is, so neither the text nor the missing file replaces
  // the page.
  expect([await go(path, "page"), await go(notes, "page"), await go(`${path}.gone`, "page")]).toEqual([
    [200, "text/html; charset=utf-8"],
    [204, null],
    [204, null],
  ]);
  expect(await go(notes, "within the page")).toEqual([200, "text/plain; charset=utf-8"]);
});

/** What becomes of a page whose next piece is always there when it is asked for. */
function rewritten(nextPiece: () => Buffer | undefined): ReadableStream<Uint8Array> {
  const page = new ReadableStream<Uint8Array>({
    pull(controller) {
      const piece = nextPiece();
      if (piece) controller.enqueue(piece);
      else controller.close();
    },
  });
  // The added "&v" shows that the new address is escaped for HTML: it must come out as "&amp;v".
  return page.pipeThrough(rewriteHtmlImageSources((address) => `${address}&v`));
}

test.each([1, 7, 1000])("only the sources of images change, in pieces of %i bytes", async (length) => {
  // The two gaps are the only places where input and expected output differ. Everything else must
  // survive unchanged: comments, scripts, srcset, relative and web addresses, and the unfinished
  // tag at the end.
  const page = (first: string, second: string) =>
    `😀<!-- <img src='file:///a b.png'> --><p title="<img src='file:///a b.png'>">file:///a b.png 1 < 2</p>\r\n
     <IMG alt=x ${first} srcset="file:///a b.png"><svg><title/></svg>
     <script>"<img src='file:///a b.png'>"</script><template><img ${second}></template><img src="data:,${"x".repeat(99)}">
     <img src="near.png"><img src="file://server/share.png"><img src=https://shop.example/a.png><img src="file:///cut`;
  // Pieces of one byte cut even the emoji and the tags apart. The "&#32;" is decoded to a space
  // before it is escaped as "%20".
  const pieces = chunk([...Buffer.from(page("SRC = 'file:///a&#32;b.png'", "src=C:\\b.png"))], length);
  expect(await text(rewritten(() => (pieces.length ? Buffer.from(pieces.shift() ?? []) : undefined)))).toBe(
    page('src="file-preview://local?path=%2Fa%20b.png&amp;v"', 'src="file-preview://local?path=C%3A%5Cb.png&amp;v"'),
  );
});

test.each(["<td>1</td>", "<script>const a = 1;", "<!-- a "])(
  "a page of endless %s passes without being held",
  async (piece) => {
    const reader = rewritten(() => Buffer.from(piece)).getReader();
    // The input never ends, and the script and the comment are never closed. The loop can finish
    // only if output flows before the end of the element is seen.
    for (let length = 0; length < 10_000; ) length += (await reader.read()).value?.length ?? 0;
    await reader.cancel();
  },
);
