/**
 * Computes the headers that let the storage accept a PUT without the page holding a lasting key.
 * The request is written out as text and hashed, a signing key is derived step by step from the
 * secret, and that key signs the hash together with time and scope. Text and headers come from the
 * same record, so what is signed is what is sent.
 */
export interface UploadCredentials {
  accessKeyId: string;
  accessKeySecret: string;
  securityToken: string;
}

export interface PutTarget {
  bucket: string;
  region: string;
  objectKey: string;
  contentType: string;
}

const ALGORITHM = "OSS4-HMAC-SHA256";
/**
 * Takes the place of a hash of the body, so the file needn't be read before it is sent.
 */
const UNSIGNED = "UNSIGNED-PAYLOAD";

/** The headers of a PUT to the object storage, in version 4 of its signature. */
export async function signPutRequest(credentials: UploadCredentials, target: PutTarget, now = new Date()) {
  // 2025-06-02T08:00:00.000Z becomes 20250602T080000Z, whose first eight characters are the day in
  // the scope.
  const time = now.toISOString().replace(/[-:]|\.\d+/g, "");
  // In alphabetical order, as they are signed.
  const headers = {
    "content-type": target.contentType,
    "x-oss-content-sha256": UNSIGNED,
    "x-oss-date": time,
    "x-oss-security-token": credentials.securityToken,
  };
  const headerLines = Object.entries(headers).map(([name, value]) => `${name}:${value}\n`);
  const path = `/${target.bucket}/${encodeObjectKey(target.objectKey)}`;
  // The empty entries are the query and the list of additional signed headers; their lines must
  // stay even with nothing in them.
  const request = ["PUT", path, "", headerLines.join(""), "", UNSIGNED].join("\n");
  const scope = [time.slice(0, 8), target.region, "oss", "aliyun_v4_request"];
  const digest = toHex(await crypto.subtle.digest("SHA-256", toBytes(request)));

  let signature = toBytes(`aliyun_v4${credentials.accessKeySecret}`).buffer;
  // Each result is the key of the next round: day, region, "oss" and "aliyun_v4_request" yield the
  // signing key, and the fifth round signs the actual text. The order can't change.
  for (const text of [...scope, [ALGORITHM, time, scope.join("/"), digest].join("\n")]) {
    const key = await crypto.subtle.importKey("raw", signature, { name: "HMAC", hash: "SHA-256" }, false, ["sign"]);
    signature = await crypto.subtle.sign("HMAC", key, toBytes(text));
  }
  const credential = [credentials.accessKeyId, ...scope].join("/");
  return { ...headers, authorization: `${ALGORITHM} Credential=${credential},Signature=${toHex(signature)}` };
}

/** Stricter than `encodeURIComponent`, but slashes stay. */
export function encodeObjectKey(objectKey: string): string {
  // "a (1).png" becomes "a%20%281%29.png".
  return encodeURIComponent(objectKey)
    .replace(/[!'()*]/g, (character) => `%${character.charCodeAt(0).toString(16).toUpperCase()}`)
    .replaceAll("%2F", "/");
}

function toBytes(text: string) {
  return new TextEncoder().encode(text);
}

function toHex(bytes: ArrayBuffer): string {
  return Array.from(new Uint8Array(bytes), (byte) => byte.toString(16).padStart(2, "0")).join("");
}
