/*
 * Uploads files from the page straight to the object storage. Short-lived credentials come from
 * the application's API first; a client made with them then signs and sends each file by itself.
 */
import { checked, openRecord, z } from "@korvane/protocol";
import { getApiClient } from "../http/getApiClient.ts";
import { createHttpTransport } from "../http/HttpTransport.ts";
import { pageSettings } from "../pageSettings.ts";
import { encodeObjectKey, signPutRequest, type UploadCredentials } from "./signPutRequest.ts";

export interface UploadedObject {
  objectKey: string;
  /** Public. */
  url: string;
}

const UPLOAD_TIMEOUT_MS = 60_000;

/**
 * An answer with `success: false` doesn't match, so it can't pass for credentials.
 */
const CredentialsAnswer = openRecord({
  success: z.literal(true),
  data: openRecord({
    accessKeyId: z.string(),
    accessKeySecret: z.string(),
    securityToken: z.string(),
    expiration: z.string(),
  }),
});

/** They are short-lived: fetch them for each batch. */
export async function fetchUploadCredentials(): Promise<UploadCredentials> {
  return checked(CredentialsAnswer, await getApiClient().get("/business/oss-sts-token")).data;
}

export function createObjectStorageClient(credentials: UploadCredentials) {
  const { endpoint, bucket, region } = pageSettings().objectStorage;
  const transport = createHttpTransport({ baseURL: endpoint.url, timeoutMs: UPLOAD_TIMEOUT_MS });
  return {
    async put(objectKey: string, file: Blob): Promise<UploadedObject> {
      // The type is part of the signature, so a file without one needs a definite value that is
      // both signed and sent.
      const contentType = file.type || "application/octet-stream";
      const headers = await signPutRequest(credentials, { bucket, region, objectKey, contentType });
      // The key must be encoded here just as in the signed path, or the storage computes another
      // signature.
      const url = `${endpoint.url}/${encodeObjectKey(objectKey)}`;
      await transport.request({ method: "PUT", url, headers, data: file });
      return { objectKey, url };
    },
  };
}
