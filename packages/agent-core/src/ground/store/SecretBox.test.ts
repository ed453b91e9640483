/*
 * Checks SecretBox against real key files in fresh home folders. Most cases open a sealed text
 * with a newly made box, which has no key in memory and so must read the one on disk. They cover
 * the round trip, spoiled input, a stored sample and a lost key.
 */
import { mkdirSync, statSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { freshHome } from "../../testing/testAgent.fixture.ts";
import { SecretBox } from "./SecretBox.ts";

test("a secret is sealed differently each time, and opens after a restart with a key that only its owner reads", () => {
  const home = freshHome();
  const box = new SecretBox(home);
  const secrets = ["密钥 🔑", "密钥 🔑", ""];
  const sealed = secrets.map((secret) => box.seal(secret));
  // Two of the three secrets are equal, so three different results show that sealing isn't
  // repeatable.
  expect(new Set(sealed).size).toBe(3);
  expect(sealed.map((text) => new SecretBox(home).open(text))).toEqual(secrets);
  // The mask leaves only the permission bits of the mode. Windows doesn't keep them in this form.
  if (process.platform !== "win32") expect(statSync(join(home, "dev", "secret.key")).mode & 0o777).toBe(0o600);
});

test("what was changed, cut short or sealed elsewhere doesn't open", () => {
  const box = new SecretBox(freshHome());
  const bytes = Buffer.from(box.seal("token"), "base64");
  // For each position there is one copy with a single bit flipped there and one cut off before it,
  // down to an empty one.
  const spoiled = [...bytes.keys()].flatMap((at) => [
    Buffer.from(bytes.map((byte, index) => (index === at ? byte ^ 1 : byte))).toString("base64"),
    bytes.subarray(0, at).toString("base64"),
  ]);
  const foreign = new SecretBox(freshHome()).seal("token");
  expect([...spoiled, foreign].filter((sealed) => box.open(sealed) !== undefined)).toEqual([]);
});

test("what is in users' databases already still opens", () => {
  const home = freshHome();
  mkdirSync(join(home, "dev"), { recursive: true });
  writeFileSync(join(home, "dev", "secret.key"), Buffer.alloc(32, 7));
  // The key and the sealed text are both fixed, so a change to the sealed format fails here.
  expect(new SecretBox(home).open("AwVJFvRAImIZCqFIMaAvu/pYY+KbeA0Y6o3FJKRMOjgXqZ2q9qLF")).toBe("密钥 🔑");
});

test("a broken key file is replaced, so that secrets can be given again", () => {
  const home = freshHome();
  const lost = new SecretBox(home).seal("old");
  // An empty file hasn't the length of a key, so the next box writes a new one and the old secret
  // no longer opens.
  writeFileSync(join(home, "dev", "secret.key"), "");
  const given = new SecretBox(home).seal("new");
  expect([lost, given].map((sealed) => new SecretBox(home).open(sealed))).toEqual([undefined, "new"]);
});
