/*
 * Writes backups with createBackupArchive and reads them back with readBackupArchive, on real
 * files in a temporary folder that each test gets for itself. Most tests create an archive,
 * perhaps damage it or tighten the limits, and then expect either the entries or a certain
 * refusal. Archives that the writer would never produce come from forge, which builds them with
 * yazl. Several tests list the folder to prove that nothing was left behind, so helpers may put
 * nothing into it beyond the backup, the sources and the staging folders.
 */
import { createHash, randomBytes } from "node:crypto";
import {
  createWriteStream,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { pipeline } from "node:stream/promises";
import { afterEach, beforeEach, expect, test } from "vitest";
import { ZipFile } from "yazl";
import { BACKUP_LIMITS, type BackupLimits } from "./backupManifest.ts";
import { type BackupEntryInput, createBackupArchive } from "./createBackupArchive.ts";
import { readBackupArchive } from "./readBackupArchive.ts";

/** More than is unpacked in one go. */
const LARGE = 17 * 1024 ** 2;

let folder: string;
let backupPath: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "archive-"));
  backupPath = join(folder, "my.quorell-backup.zip");
});
afterEach(() => rmSync(folder, { recursive: true }));

const sha256 = (content: string | Uint8Array) => createHash("sha256").update(content).digest("hex");
/** Where the archive holds the first entry when its path is "a". */
const archivePath = `files/${sha256("a")}/0`;

/**
 * The limits given replace single values and the others keep their defaults. Each backup also
 * records one skipped link, which counts against maxEntryCount separately from the entries.
 */
function create(entries: BackupEntryInput[], limits?: Partial<BackupLimits>) {
  return createBackupArchive({
    backupPath,
    entries,
    skippedSymlinks: [{ path: "agent/global/link", target: "/elsewhere" }],
    createdAt: "2027-01-01T00:00:00.000Z",
    appVersion: "1.2.3",
    limits: { ...BACKUP_LIMITS, ...limits },
  });
}

/**
 * The staging folder is made before the read begins, so even a refused read leaves one behind.
 */
const read = (options: object = {}) =>
  readBackupArchive({ backupPath, stagingDir: mkdtempSync(join(folder, "staging-")), ...options });

/**
 * Without contents the path serves as the content, so text("first!") is an entry of 6 bytes.
 */
const text = (path: string, contents = path): BackupEntryInput => ({
  path,
  source: { contents: Buffer.from(contents) },
});

test("what was written comes back, under names that lead nowhere", async () => {
  const large = join(folder, "large");
  // Random bytes hardly shrink, so both the packed and the unpacked size exceed what ZipSource
  // unpacks at once.
  writeFileSync(large, randomBytes(LARGE));
  // The mode includes the bits for a regular file; the writer masks it with 0o777, which leaves
  // the 0o640 expected below. The first name has 11 characters, hence its length there.
  const entries = [text("b/../..\\c:d"), text("empty", ""), { path: "large", source: { path: large }, mode: 0o100640 }];
  const created = await create(entries);
  const backup = await read();

  // The writer hashes the bytes as they go out, so this also shows that the file on disk is
  // exactly what was hashed.
  expect(created).toEqual({ backupId: backup.manifest.backupId, sha256: sha256(readFileSync(backupPath)) });
  expect(backup.archiveSha256).toBe(created.sha256);
  expect(backup.manifest).toMatchObject({ createdAt: "2027-01-01T00:00:00.000Z", appVersion: "1.2.3" });
  expect(backup.manifest.skippedSymlinks).toEqual([{ path: "agent/global/link", target: "/elsewhere" }]);
  const contents = backup.entries.map(({ path, sourcePath, mode }) => [path, readFileSync(sourcePath).length, mode]);
  expect(contents).toEqual([
    ["b/../..\\c:d", 11, undefined],
    ["empty", 0, undefined],
    ["large", LARGE, 0o640],
  ]);
});

test("a failed export leaves neither a half-written file nor a changed older one", async () => {
  writeFileSync(backupPath, "older");
  await expect(create([text("a")])).rejects.toThrow("Backup file already exists");
  expect(readFileSync(backupPath, "utf8")).toBe("older");
  // The older file has to go, or the folder couldn't be empty at the end.
  rmSync(backupPath);

  await expect(create([text("a"), text("a")])).rejects.toThrow("Backup contains duplicate entry paths");
  await expect(create([{ path: "a", source: { path: folder } }])).rejects.toThrow("not a regular file");
  expect(readdirSync(folder)).toEqual([]);
});

// The two entries below have 6 bytes each. A limit of 5 refuses the first alone, and a total of 11
// is passed at the second, with 12. Only the archive limit strikes while the file is being
// written, so that row also covers the removal of the partial file.
test.each<[Partial<BackupLimits>, string]>([
  [{ maxEntryCount: 1 }, "Backup contains too many entries"],
  [{ maxManifestBytes: 100 }, "Backup manifest exceeds the size limit"],
  [{ maxEntryBytes: 5 }, "Backup entry exceeds the per-file size limit"],
  [{ maxTotalBytes: 11 }, "Backup exceeds the total size limit"],
  [{ maxArchiveBytes: 100 }, "Backup file exceeds the size limit"],
])("what a reader refuses for %o isn't written either", async (limits, refusal) => {
  const entries = [text("first!"), text("second")];
  await expect(create(entries, limits)).rejects.toThrow(refusal);
  expect(readdirSync(folder)).toEqual([]);
  await create(entries);
  // For too many entries the reader's text differs from the writer's; the other refusals read the
  // same on both sides.
  await expect(read({ limits })).rejects.toThrow(limits.maxEntryCount ? "unsafe or too many entries" : refusal);
});

test("what unpacks to far more than its size is refused, except for databases and all that we write", async () => {
  // Content may reach ten times the packed size plus 1000 bytes, which a million zeros exceed by
  // far once they are deflated.
  const limits = { maxTotalRatio: 10, freelyPackedBytes: 1000 };
  const zeros = (path: string) => ({ path, source: { contents: Buffer.alloc(1_000_000) } });
  const [file, database] = [zeros("downloads/image.img"), zeros("agent/global/store.sqlite")] as const;
  // Written under the default limits, which let the first GiB be packed freely, so the zeros
  // really are compressed.
  await create([file, text("a")]);
  await expect(read({ limits })).rejects.toThrow("compression-ratio");
  // The archive, and an empty staging folder.
  expect(readdirSync(folder, { recursive: true })).toHaveLength(2);
  rmSync(backupPath);

  await create([database, text("a")]);
  expect((await read({ limits })).entries).toHaveLength(2);
  rmSync(backupPath);

  // With the strict limits the writer stores chunks that would be too dense uncompressed, so the
  // same content is accepted.
  await create([file, database, text("a")], limits);
  expect((await read({ limits })).entries).toHaveLength(3);
});

test("a backup needs room for two copies, to the byte", async () => {
  await create([text("a", "12345")]);
  // Twice the 5 bytes of content, plus 256 MiB. One byte less is refused and the exact amount is
  // enough.
  const needed = 10n + 256n * 1024n * 1024n;
  await expect(read({ availableBytes: () => needed - 1n })).rejects.toThrow("Insufficient disk space");
  expect((await read({ availableBytes: () => needed })).entries).toHaveLength(1);
});

test("a file that is cut off or holds a flipped bit is called damaged", async () => {
  await create([text("a", "some text that is long enough to be packed, packed, packed, packed")]);
  const whole = readFileSync(backupPath);
  // A copy, because the second half of the test needs the intact bytes again.
  const flipped = Buffer.from(whole);
  // Behind the name and its extra fields, so within the packed bytes.
  const data = whole.indexOf(archivePath) + archivePath.length + 40;
  // ZipWriter puts 20 bytes of extra fields behind the name, so 40 lands 20 bytes into the packed
  // data. The XOR inverts all eight bits of that byte.
  flipped.writeUInt8(flipped.readUInt8(data) ^ 0xff, data);
  writeFileSync(backupPath, flipped);
  await expect(read()).rejects.toThrow("Backup entry is invalid");

  writeFileSync(backupPath, whole);
  // Cuts into the 22-byte record at the end, from which a zip reader finds the directory.
  truncateSync(backupPath, whole.length - 10);
  await expect(read()).rejects.toThrow("Backup manifest is missing");
});

/**
 * States only how an archive departs from a sound one. An object as manifest is merged over the
 * valid fields, while a string replaces the whole text. The mode applies to the entry at
 * archivePath alone.
 */
interface Forgery {
  files?: Record<string, string>;
  manifest?: object | string;
  entry?: object;
  mode?: number;
}

async function forge({ files = {}, manifest = {}, entry = {}, mode }: Forgery) {
  const zip = new ZipFile();
  const whole = {
    format: "quorell-backup",
    formatVersion: 1,
    backupId: "id",
    createdAt: "",
    appVersion: "",
    entries: [{ path: "a", archivePath, bytes: 1, sha256: sha256("x"), ...entry }],
    ...Object(manifest),
  };
  const stored = typeof manifest === "string" ? manifest : JSON.stringify(whole);
  // Later names win, so files can replace the manifest or the content "x" as well as add entries.
  for (const [name, content] of Object.entries({ "manifest.json": stored, [archivePath]: "x", ...files })) {
    // The content "missing" is a marker that leaves the entry out.
    if (content !== "missing")
      zip.addBuffer(Buffer.from(content), name, { mode: name === archivePath ? mode : undefined });
  }
  zip.end();
  await pipeline(zip.outputStream, createWriteStream(backupPath));
}

// Without a third value the archive must be accepted. Each other row spoils one thing: "a//b" has
// an empty segment, and 0o120777 carries the Unix type bits of a symbolic link.
test.each<[string, Forgery, string | undefined]>([
  ["a sound forgery", { files: { "folder/": "missing" } }, undefined],
  ["no manifest", { files: { "manifest.json": "missing" } }, "Backup manifest is missing"],
  ["no JSON", { manifest: "{" }, "Backup manifest is invalid"],
  ["another version", { manifest: { formatVersion: 2 } }, "Backup manifest is invalid"],
  ["an empty name", { entry: { path: "a//b" } }, "Backup manifest is invalid"],
  ["a place outside", { entry: { archivePath: "manifest.json" } }, "Backup manifest is invalid"],
  ["odd rights", { entry: { mode: 0o1000 } }, "Backup manifest is invalid"],
  ["a missing file", { files: { [archivePath]: "missing" } }, "Backup entry is missing"],
  ["another file", { files: { extra: "x" } }, "Backup contains unexpected entries"],
  ["another size", { entry: { bytes: 2 } }, "compression-ratio"],
  ["other bytes", { entry: { sha256: sha256("y") } }, "Backup entry is invalid"],
  ["a link", { mode: 0o120777 }, "Backup contains unsafe or too many entries"],
])("a foreign archive with %s", async (_fault, forgery, refusal) => {
  await forge(forgery);
  if (refusal) await expect(read()).rejects.toThrow(refusal);
  else expect((await read()).entries).toHaveLength(1);
});
