/*
 * A React hook that uploads one file or a list to the object storage and exposes progress as
 * state. Both entry points go through runBatch, which resets the state, fetches credentials once
 * for the batch and gives its callback a store function bound to that client and folder. A failure
 * lands in the state as text and is also rethrown, so callers still have to handle the rejection.
 */
import { trim, trimEnd } from "es-toolkit";
import { useCallback, useState } from "react";
import { getErrorMessageText } from "../getErrorMessageText.ts";
import { createObjectStorageClient, fetchUploadCredentials, type UploadedObject } from "./objectStorage.ts";

interface UploadState {
  isUploading: boolean;
  /** The files of the running batch that are stored. */
  uploadedCount: number;
  error: string | null;
}

type Store = (file: File) => Promise<UploadedObject>;

/** Puts files into the object storage, one at a time and each under a name of its own. */
export function useObjectStorageUpload({ keyPrefix = "korvane" } = {}) {
  const [state, setState] = useState<UploadState>({ isUploading: false, uploadedCount: 0, error: null });

  const runBatch = useCallback(
    async <Result>(folder: string, storeFiles: (store: Store) => Promise<Result>): Promise<Result> => {
      setState({ isUploading: true, uploadedCount: 0, error: null });
      try {
        // Inside the try, so that a failure to get credentials also reaches the error state and
        // ends the uploading flag.
        const client = createObjectStorageClient(await fetchUploadCredentials());
        return await storeFiles(async (file) => {
          const name = `${crypto.randomUUID()}.${extensionOf(file)}`;
          // Trimming keeps slashes from doubling: the default prefix, folder "/avatars/" and
          // photo.PNG give korvane/avatars/, then the UUID and .png.
          const stored = await client.put(`${trimEnd(keyPrefix, "/")}/${trim(folder, "/")}/${name}`, file);
          setState((now) => ({ ...now, uploadedCount: now.uploadedCount + 1 }));
          return stored;
        });
      } catch (error) {
        setState((now) => ({ ...now, error: getErrorMessageText(error) || "Failed to upload file." }));
        throw error;
      } finally {
        setState((now) => ({ ...now, isUploading: false }));
      }
    },
    [keyPrefix],
  );

  const upload = useCallback((file: File, folder: string) => runBatch(folder, (store) => store(file)), [runBatch]);
  const batchUpload = useCallback(
    async (files: File[], folder: string) =>
      files.length > 0 ? runBatch(folder, (store) => inTurn(files, store)) : [],
    [runBatch],
  );
  const resetUploadState = useCallback(() => setState((now) => ({ ...now, uploadedCount: 0, error: null })), []);
  return { ...state, upload, batchUpload, resetUploadState };
}

async function inTurn(files: File[], store: Store): Promise<UploadedObject[]> {
  const stored: UploadedObject[] = [];
  // Waiting for each file keeps the results in the order of the input. The first failure leaves
  // the later files unsent, while the earlier ones stay stored.
  for (const file of files) stored.push(await store(file));
  return stored;
}

function extensionOf({ name, type }: File): string {
  // An empty part falls through to the next source: "scan." of type image/png gives png, and
  // without a type it gives bin.
  return (name.split(".").at(-1)?.trim() || type.split("/").at(-1)?.trim() || "bin").toLowerCase();
}
