import { expect, test } from "vitest";
import { toFileUrl } from "./toFileUrl.ts";

test.each([
  ["C:\\Users\\a b\\x.txt", "file:///C:/Users/a%20b/x.txt"],
  ["\\\\server\\share\\f.pdf", "file://server/share/f.pdf"],
  ["/home/u/店 #1?.md", "file:///home/u/%E5%BA%97%20%231%3F.md"],
  ["/home/u/50%20off.md", "file:///home/u/50%2520off.md"],
])("%s", (path, url) => expect(toFileUrl(path)).toBe(url));
