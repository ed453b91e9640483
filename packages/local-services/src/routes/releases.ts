/*
 * Publishes a release and serves it to clients that look for updates. `publishRelease` puts the
 * installer into object storage under `/prod/` and its description into `world.state.release`,
 * which holds one release at a time. The feed is built from that description, and the download
 * routes read the bytes back from storage.
 */
import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { basename } from "node:path";
import { nonBlankText, openRecord, z } from "@korvane/protocol";
import { drawCover } from "../drawCover.ts";
import { bytes, json } from "../http/answers.ts";
import type { Call, Service } from "../http/routing.ts";
import type { Release } from "../state.ts";
import type { World } from "../World.ts";
import { answerWithObject, storeObject } from "./objectStorage.ts";

export const NewRelease = openRecord({
  version: nonBlankText,
  mandatory: z.boolean().default(false),
  /** The path of the installer; without it, a line of text stands in. */
  file: nonBlankText.optional(),
  /** The feed names a digest that is not the file's. */
  badHash: z.boolean().default(false),
});

/**
 * What follows `/prod/latest/` isn't looked at: the current release's own file name picks the
 * object, so such a link keeps working from one release to the next.
 */
export const releaseService: Service = {
  name: "releases",
  host: "api",
  routes: {
    "GET /static/home/scenario-covers/*/*.png": ({ wildcards: [, id = ""] }) => bytes(drawCover(id), "image/png"),
    "GET /prod/latest-*.json": describeLatest,
    "GET /prod/latest/*": ({ world }) => answerWithObject(world, `/prod/${world.state.release?.file.name}`),
    "GET /prod/*": ({ world, request }) => answerWithObject(world, request.url.pathname),
  },
};

export function publishRelease(world: World, { version, mandatory, file, badHash }: z.infer<typeof NewRelease>) {
  const content = file ? readFileSync(file) : Buffer.from(`Korvane ${version}\n`);
  // Encoded once for both the storage path and the feed's URL. A URL's pathname keeps its escapes,
  // so "My App.bin" is stored and asked for as "My%20App.bin".
  const name = encodeURIComponent(file ? basename(file) : `korvane-${version}.bin`);
  // With `badHash` the digest is well formed and the size still right, so only a client that
  // compares digests notices.
  const sha512 = createHash("sha512")
    .update(badHash ? "another file" : content)
    .digest("base64");
  // Stored before the release is set, so the feed doesn't name a file that can't be fetched yet.
  storeObject(world, `/prod/${name}`, content, "application/octet-stream");
  const release: Release = {
    version,
    mandatory,
    date: world.isoNow(),
    file: { name, sha512, size: content.length },
  };
  world.state.release = release;
  return release;
}

function describeLatest({ world }: Call) {
  const { release } = world.state;
  // Before anything is published the feed still answers normally, with the version 0.0.0 and no
  // files.
  if (!release) return json({ version: "0.0.0", mandatory: false, releaseDate: world.isoNow(), files: [] });
  const { name, sha512, size } = release.file;
  // The revision depends on the version alone, so publishing other content under the same version
  // leaves it unchanged.
  return json({
    version: release.version,
    mandatory: release.mandatory,
    releaseRevision: createHash("sha256").update(release.version).digest("hex").slice(0, 7),
    releaseNotes: `What is new in ${release.version}`,
    releaseDate: release.date,
    files: [{ url: `${world.origin("api")}/prod/${name}`, sha512, size, arch: process.arch }],
  });
}
