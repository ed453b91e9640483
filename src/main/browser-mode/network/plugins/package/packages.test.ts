/*
 * Covers the three steps that handle a package's bytes: verifying a signed one, unpacking an
 * archive, and downloading. Signatures are tried on packages signed here with fresh keys,
 * unpacking is called directly without a worker, and the download runs against a local https
 * server whose address path decides how it answers. Refusals are mostly matched by message or
 * code, so that a case can't pass by failing for another reason.
 */
import { once } from "node:events";
import { mkdirSync, readdirSync, readFileSync } from "node:fs";
import { createServer } from "node:https";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { Readable } from "node:stream";
import { buffer } from "node:stream/consumers";
import { extensionIdOf, type PackedFile, signCrx3, zipOf } from "@korvane/local-services";
import { expect, onTestFinished, test } from "vitest";
import { ZipFile } from "yazl";
import { temporaryFolder } from "../../../../app/temporaryFolder.fixture.ts";
import { startServices } from "../../../../telemetry/diagnostics.fixture.ts";
import { trustedRootsFor } from "../../trustedRootsFor.ts";
import { manifestFile, manifestKeyOf, newEcKey, newRsaKey } from "../plugins.fixture.ts";
import { downloadPluginArchive } from "./downloadPluginArchive.ts";
import { runExtractionJob } from "./runExtractionJob.ts";
import { verifyCrx3 } from "./verifyCrx3.ts";

/**
 * Its controller isn't kept, so this signal is never aborted.
 */
const { signal } = new AbortController();
const archive = zipOf([manifestFile()]);
const [rsa, otherRsa, ec] = [newRsaKey(), newRsaKey(), newEcKey()];

test.each([
  ["RSA proof, behind another's", rsa],
  ["EC proof", ec],
])("a package is taken by its publisher's %s, and not with any byte changed", async (_, publisher) => {
  const verify = (bytes: Buffer) => verifyCrx3(bytes, extensionIdOf(publisher), signal);
  // The publisher's proof comes second, so the search can't stop at the first one. What comes back
  // is the bare archive and the publisher's key for the manifest.
  expect(await verify(signCrx3(archive, publisher, [otherRsa, publisher]))).toEqual({
    archive,
    manifestKey: manifestKeyOf(publisher),
  });

  const signed = signCrx3(archive, publisher);
  // Starts at byte 4: the first four mark the file as a CRX, and the test is about what follows
  // that mark.
  for (let index = "Cr24".length; index < signed.length; index++) {
    const changed = Buffer.from(signed);
    changed.writeUInt8(signed.readUInt8(index) ^ 1, index);
    await expect(verify(changed), `byte ${index}`).rejects.toMatchObject({ code: "BROWSER_PLUGIN_IDENTITY_MISMATCH" });
  }
});

// The first three differ in whose identity the package names and whose proofs it carries: it takes
// both from the expected publisher. The next is cut off inside its header, and the last names
// version 2 in little-endian bytes.
test.each([
  [signCrx3(archive, otherRsa), "CRX3 publisher identity does not match extensionId"],
  [signCrx3(archive, rsa, [otherRsa, ec]), "CRX3 publisher identity does not match extensionId"],
  [signCrx3(archive, otherRsa, [otherRsa, rsa]), "CRX3 publisher identity does not match extensionId"],
  [signCrx3(archive, rsa).subarray(0, 100), "Invalid CRX3 header size"],
  [Buffer.from("Cr24\x02\0\0\0\0\0\0\0zip"), "Unsupported CRX version"],
])("a package that isn't the publisher's own is refused (%#)", async (bytes, message) => {
  await expect(verifyCrx3(bytes, extensionIdOf(rsa), signal)).rejects.toMatchObject({ cause: { message } });
});

test("a compressed archive is unpacked with its folders", async () => {
  const zip = new ZipFile();
  // A million characters that compress to very little, so the stored size says nothing about the
  // unpacked one.
  const script = "long ".repeat(200_000);
  zip.addEmptyDirectory("empty");
  zip.addBuffer(Buffer.from(script), "脚本/a.js");
  zip.end();
  const destinationDir = temporaryFolder();
  const answer = await runExtractionJob({ archive: await buffer(zip.outputStream), destinationDir });
  expect([answer.status, readdirSync(destinationDir)]).toEqual(["done", ["empty", "脚本"]]);
  expect(readFileSync(join(destinationDir, "脚本/a.js"), "utf8")).toBe(script);
});

// The paths leave the folder by either kind of slash, or name an NTFS stream or a Windows device;
// the two modes are those of a symbolic link and a named pipe.
test.each<Omit<PackedFile, "content">>([
  { name: "../outside" },
  { name: "a/../../outside" },
  { name: "..\\outside" },
  { name: "/outside" },
  { name: "a.js:stream" },
  { name: "a/nul.js" },
  { name: "link", mode: 0o120777 },
  { name: "pipe", mode: 0o010644 },
])("an archive with the entry $name writes nothing", async (entry) => {
  // The destination lies one level down, so that a file written beside it would be listed too.
  const around = temporaryFolder();
  const destinationDir = join(around, "extension");
  mkdirSync(destinationDir);
  const answer = await runExtractionJob({ archive: zipOf([{ ...entry, content: ".." }]), destinationDir });
  expect([answer.status, readdirSync(around, { recursive: true })]).toEqual(["error", ["extension"]]);
});

test("a download follows five redirects over https, to a server that proves its name, up to its size limit", async () => {
  const { services } = await startServices();
  const rootPath = await services.rootCertificatePath();
  const { key, cert } = JSON.parse(readFileSync(join(services.dir, "tls.json"), "utf8"));
  const megabyte = Buffer.alloc(1024 * 1024, "x");
  const server = createServer({ key, cert }, ({ url = "" }, response) => {
    const [, kind, count] = url.split("/");
    // A relative location is resolved against the current address: /hops/5 leads to 4, 3, 2, 1 and
    // then /chunks/3, which makes five redirects.
    if (kind === "hops") response.writeHead(302, { location: count === "1" ? "/chunks/3" : `${Number(count) - 1}` });
    if (kind === "plain") response.writeHead(307, { location: services.url });
    if (kind === "missing") response.writeHead(404);
    if (kind === "cut") response.writeHead(200, { "content-length": 9 }).write("half", () => response.destroy());
    else if (kind === "chunks") Readable.from(Array(Number(count)).fill(megabyte)).pipe(response);
    else if (kind !== "hang") response.end();
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => void server.close().closeAllConnections());
  const origin = `https://localhost:${(server.address() as AddressInfo).port}`;
  const download = (url: string, root = rootPath, until = signal) =>
    downloadPluginArchive(url, until, { extraCaPath: root, maxBytes: 3 * megabyte.length }).then(
      (bytes) => bytes.equals(Buffer.alloc(3 * megabyte.length, "x")),
      (error) => error.cause?.code ?? error.cause?.message ?? error.message,
    );

  expect(await download(`${origin}/hops/5`)).toBe(true);
  expect(await download(`${origin}/hops/6`)).toBe("Invalid download redirect");
  expect(await download(`${origin}/plain`)).toBe("Unsafe download transport");
  expect(await download(origin.replace("//", "//ann@"))).toBe("Unsafe download transport");
  expect(await download(`${origin}/missing`)).toBe("Managed browser plugin download failed with HTTP 404");
  expect(await download(`${origin}/cut`)).toBe("ECONNRESET");
  expect(await download(`${origin}/chunks/4`)).toBe("Plugin download exceeds size limit");
  expect(await download(`${origin}/chunks/3`, "")).toBe("UNABLE_TO_VERIFY_LEAF_SIGNATURE");
  // For a host like this one the extra root isn't offered, and undefined leaves Node its default
  // roots.
  expect(await trustedRootsFor("plugins.example", rootPath)).toBeUndefined();

  const launch = new AbortController();
  // Aborts once the server has the request, so the cancellation comes while the answer is awaited.
  server.once("request", () => launch.abort());
  expect(await download(`${origin}/hang`, rootPath, launch.signal)).toBe(
    "Managed browser plugin preparation cancelled",
  );
});
