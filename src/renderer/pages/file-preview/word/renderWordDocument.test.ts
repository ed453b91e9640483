/*
 * Hands files that can't be shown to the renderer, as data addresses, and checks which reason its
 * rejection carries. The files are built in memory by the two helpers below.
 */
import { CFB } from "@e965/xlsx";
import { expect, test } from "vitest";
import { renderWordDocument } from "./renderWordDocument.ts";

test.each([
  ["an old document that holds a newer one", oldFile("WordDocument", zip("word/document.xml")), "oldWordFile"],
  ["an encrypted document", oldFile("EncryptedPackage"), "protected"],
  ["another file", Buffer.from("no document"), "damaged"],
])("%s is told apart from those that can be shown", async (_, bytes, reason) => {
  const url = `data:application/octet-stream;base64,${bytes.toString("base64")}`;
  await expect(renderWordDocument(url, new AbortController().signal)).rejects.toMatchObject({ reason });
});

function oldFile(part: string, content: Buffer = Buffer.alloc(5000)): Buffer {
  const file = CFB.utils.cfb_new();
  CFB.utils.cfb_add(file, `/${part}`, content);
  return Buffer.from(CFB.write(file, { type: "buffer" }));
}

/**
 * The same container, written as a ZIP archive. Its bytes become the content of an old file's
 * stream in the first case, where the outer format must decide the reason.
 */
function zip(part: string): Buffer {
  const file = CFB.utils.cfb_new();
  CFB.utils.cfb_add(file, `/${part}`, Buffer.from("<document/>"));
  return Buffer.from(CFB.write(file, { type: "buffer", fileType: "zip" }));
}
