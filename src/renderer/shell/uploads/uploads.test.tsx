/*
 * Checks the signature against a known value, and a whole batch through the hook with a scripted
 * `fetch`. The batch covers the naming of files, the progress count and what remains after a
 * failure.
 */
import { act, renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import { ACME, beSignedIn, scriptPage } from "../scriptedPage.fixture.tsx";
import { signPutRequest } from "./signPutRequest.ts";
import { useObjectStorageUpload } from "./useObjectStorageUpload.ts";

const CREDENTIALS = { accessKeyId: "ak", accessKeySecret: "sk", securityToken: "st", expiration: "soon" };

test("signs a key with blanks, brackets and Chinese", async () => {
  const target = {
    bucket: "bucket",
    region: "cn-hangzhou",
    objectKey: "korvane/头像/a (1).png",
    contentType: "image/png",
  };
  // The signature depends on the time, so a fixed one is passed to make it repeatable.
  const { authorization } = await signPutRequest(CREDENTIALS, target, new Date("2025-06-02T08:00:00Z"));
  expect(authorization).toMatch(/Signature=6d319fb17ca8773bb7a4a48eae8b813600971b1135c302de7447f5c0fc81205a$/);
});

test("a batch goes under fresh names without the session's token, and stops at the file that fails", async () => {
  const { fetch } = scriptPage();
  beSignedIn(ACME);
  fetch.mockImplementation(async (url) => {
    if (url.endsWith("oss-sts-token")) return Response.json({ success: true, data: CREDENTIALS });
    return new Response("", { status: url.endsWith(".bin") ? 403 : 200 });
  });
  // The expected extensions are "jpg" in small letters, "zip" from the type as the name has none,
  // and "bin" with neither to go by. That third file gets the 403, so "b.txt" must not be sent.
  const files = [
    new File([], "Photo.JPG"),
    new File([], "a.", { type: "application/zip" }),
    new File([], ""),
    new File([], "b.txt"),
  ];
  const { result } = renderHook(() => useObjectStorageUpload());
  await act(() => expect(result.current.batchUpload(files, "/avatar/")).rejects.toMatchObject({ status: 403 }));

  expect(result.current).toMatchObject({
    isUploading: false,
    uploadedCount: 2,
    error: "Request failed with status code 403",
  });
  // The first call fetched the credentials. Three puts follow, though only two count as uploaded.
  const puts = fetch.mock.calls.slice(1);
  // The names differ at every run, so their 36 characters are replaced before comparing.
  expect(puts.map(([url]) => url.replace(/[\da-f-]{36}/, "ID"))).toEqual(
    ["jpg", "zip", "bin"].map((extension) => `http://storage.localhost:18700/korvane/avatar/ID.${extension}`),
  );
  expect(new Headers(puts[0]?.[1].headers).get("authorization")).toMatch(/^OSS4/);
});
