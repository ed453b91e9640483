/*
 * Runs a real server on a loopback port over a temporary folder and asks it with fetch, much as a
 * page would. The tests share one server and one handler, which notes each request in `asked` and
 * reads the file that the `path` parameter names.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { PreviewServer } from "./PreviewServer.ts";

const folder = mkdtempSync(join(tmpdir(), "shell-previews-"));
writeFileSync(join(folder, "digits.MP4"), "0123456789");
writeFileSync(join(folder, "empty"), "");
// A million repeats and one byte over, so that lost or shifted bytes show in the comparison.
writeFileSync(join(folder, "large"), Buffer.alloc(3_000_001, "abc"));

const asked: Request[] = [];
const previews = new PreviewServer(() => {});
previews.handle(async (request) => {
  asked.push(request);
  const name = new URL(request.url).searchParams.get("path");
  if (name === null) throw new Error("no path");
  return previews.fetchFile(join(folder, name), request);
});

afterAll(() => {
  previews.close();
  rmSync(folder, { recursive: true });
});

async function get(path: string, headers: Record<string, string> = {}): Promise<Response> {
  // The first call opens the port and later ones get the same promise, so each test may ask
  // without regard to order.
  const { url, header } = await previews.listen();
  // The caller's headers come last, so a test can replace the right key with a wrong one.
  return fetch(url + path, { headers: { [header.name]: header.value, ...headers } });
}

// Both ends of a range count, so 2-4 is three bytes, and an end past the file is cut to its last
// byte, 9. A start at 10 lies behind that and gives 416, while a request for two ranges gets the
// whole file. The last row names the folder itself.
test.each([
  ["digits.MP4", "bytes=2-4", 206, "bytes 2-4/10", "234"],
  ["digits.MP4", "bytes=7-", 206, "bytes 7-9/10", "789"],
  ["digits.MP4", "bytes=-2", 206, "bytes 8-9/10", "89"],
  ["digits.MP4", "bytes=8-99", 206, "bytes 8-9/10", "89"],
  ["digits.MP4", "bytes=10-", 416, "bytes */10", ""],
  ["digits.MP4", "bytes=0-1,4-5", 200, null, "0123456789"],
  ["empty", "", 200, null, ""],
  ["missing", "", 404, null, ""],
  [".", "", 404, null, ""],
])("%s with the range %j is answered with %i", async (name, range, ...expected) => {
  const response = await get(`/?path=${name}`, { range });
  expect([response.status, response.headers.get("content-range"), await response.text()]).toEqual(expected);
});

test("a file of several chunks arrives whole", async () => {
  const bytes = Buffer.from(await (await get("/?path=large")).arrayBuffer());
  expect(bytes.equals(Buffer.alloc(3_000_001, "abc"))).toBe(true);
});

test("the handler sees the original address and never the secret; only our pages may read its answer", async () => {
  const { header } = await previews.listen();
  const { headers } = await get("/?path=digits.MP4");
  // The slash that fetch puts before the query is gone again by the time the handler sees the
  // address.
  expect(asked.at(-1)?.url).toBe("file-preview://local?path=digits.MP4");
  expect(asked.at(-1)?.headers.has(header.name)).toBe(false);
  expect(Object.fromEntries(headers)).toMatchObject({
    "content-type": "video/mp4",
    "access-control-allow-origin": "https://app.invalid",
    "referrer-policy": "no-referrer",
    "x-content-type-options": "nosniff",
  });
});

test("a stranger gets 403, and a handler that throws 500", async () => {
  const { url, header } = await previews.listen();
  expect((await fetch(`${url}/?path=empty`)).status).toBe(403);
  // A key of the right length gets past the length check, so here the bytes themselves are
  // compared.
  expect((await get("/?path=empty", { [header.name]: "0".repeat(header.value.length) })).status).toBe(403);
  expect((await get("/")).status).toBe(500);
});

test("the key for scripts opens no preview, and the previews' key no script", async () => {
  previews.handleScripts(async (pathname) => ({ ok: true, headers: {}, body: Buffer.from(`script ${pathname}`) }));
  const { url, scriptHeader } = await previews.listen();
  // The key alone decides who answers, whatever the path looks like. The script's reader gets the
  // path without its query.
  const asScript = await fetch(`${url}/?path=digits.MP4`, { headers: { [scriptHeader.name]: scriptHeader.value } });
  expect(await asScript.text()).toBe("script /");
  expect(await (await get("/assets/a.js?path=digits.MP4")).text()).toBe("0123456789");
});

test("only preview addresses are translated", () => {
  expect(previews.loadable("file-preview://local/a/b.html")).toBe(`${previews.origin}/a/b.html`);
  // Begins with the same text as a preview address but names another host, so comparing the
  // beginnings alone would not do.
  expect(previews.loadable("file-preview://local.evil.test/")).toBe("file-preview://local.evil.test/");
});
