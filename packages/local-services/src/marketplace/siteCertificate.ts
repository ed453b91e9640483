import { createHash, createPublicKey, generateKeyPairSync } from "node:crypto";
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { replaceFileSync } from "@korvane/files";

/** No root vouches for the sites, since they answer for every name: a client trusts their key, by this digest. */
export function siteKeyDigest(dir: string): Buffer {
  const publicKey = createPublicKey(siteKeyIn(dir)).export({ type: "spki", format: "der" });
  return createHash("sha256").update(publicKey).digest();
}

/** Only the key has to last. */
export async function makeSiteCertificate(dir: string): Promise<{ key: string; cert: string }> {
  const privateKey = siteKeyIn(dir);
  const publicKey = createPublicKey(privateKey).export({ type: "spki", format: "pem" }).toString();
  const { generate } = await import("selfsigned");
  const { cert } = await generate([{ name: "commonName", value: "site.invalid" }], {
    keyType: "ec",
    algorithm: "sha256",
    keyPair: { privateKey, publicKey },
  });
  return { key: privateKey, cert };
}

function siteKeyIn(dir: string): string {
  const path = join(dir, "site-key.pem");
  if (!existsSync(path)) {
    const { privateKey } = generateKeyPairSync("ec", { namedCurve: "P-256" });
    replaceFileSync(path, privateKey.export({ type: "pkcs8", format: "pem" }).toString(), { mode: 0o600 });
  }
  return readFileSync(path, "utf8");
}
