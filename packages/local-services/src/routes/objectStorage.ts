/*
 * Keeps files under URL paths: the bytes lie on disk in `world.objectsDir`, the content type in
 * `world.state.objects`, and the entry in the state decides whether an object exists. Uploads over
 * HTTP need a token that hasn't expired, while code in this process, such as the publishing of a
 * release, calls the exported functions directly.
 */
import { createHash } from "node:crypto";
import { readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { replaceFileSync } from "@korvane/files";
import { bytes, Refusal } from "../http/answers.ts";
import type { Call, Service } from "../http/routing.ts";
import { lookUp, type World } from "../World.ts";

const TOKEN_NAME = "x-oss-security-token";

export const objectStorageService: Service = {
  name: "storage",
  host: "storage",
  routes: { "PUT /*": upload, "GET /*": ({ world, request }) => answerWithObject(world, request.url.pathname) },
};

export function storeObject(world: World, path: string, content: Uint8Array, contentType: string): void {
  // The file comes before the entry, so a write that fails adds no entry for a file that isn't
  // there.
  replaceFileSync(fileOf(world, path), content);
  world.state.objects[path] = { contentType };
}

export function readObject(world: World, path: string): Buffer | undefined {
  // A path without an entry gives undefined before the disk is read.
  return lookUp(world.state.objects, path) && readFileSync(fileOf(world, path));
}

export function removeObject(world: World, path: string): void {
  delete world.state.objects[path];
  // `force` makes a file that is already gone no error, so removing twice does no harm.
  rmSync(fileOf(world, path), { force: true });
}

export function answerWithObject(world: World, path: string) {
  const object = lookUp(world.state.objects, path);
  if (!object) throw new Refusal(404, "NOT_FOUND", "No such file.");
  return bytes(readFileSync(fileOf(world, path)), object.contentType);
}

function upload({ world, request }: Call) {
  const token = request.header(TOKEN_NAME) ?? request.url.searchParams.get(TOKEN_NAME) ?? "";
  const expiresAt = lookUp(world.state.uploadTokens, token)?.expiresAt ?? 0;
  // An unknown token counts as expired at 0, and a known one is refused from the very millisecond
  // of its expiry.
  if (expiresAt <= world.now())
    throw new Refusal(403, "PERMISSION_DENIED", "The security token is missing or expired.");
  // The whole URL path is the key, so a GET of the same path finds the object; a second upload
  // there replaces it.
  storeObject(world, request.url.pathname, request.bytes, request.header("content-type") ?? "application/octet-stream");
  return { status: 200 };
}

/** Named by digest, so that no key leads out of the folder. */
function fileOf(world: World, path: string): string {
  return join(world.objectsDir, createHash("sha256").update(path).digest("hex"));
}
