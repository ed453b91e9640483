/*
 * Checks the paths of all steps, in order, for a POSIX path, a drive, a network share and a
 * relative path.
 */
import { expect, test } from "vitest";
import { splitPreviewPath } from "./splitPreviewPath.ts";

test.each([
  ["/home/r.md", ["/", "/home", "/home/r.md"]],
  ["C:\\out\\r.md", ["C:\\", "C:\\out", "C:\\out\\r.md"]],
  ["\\\\nas\\share\\out\\r.md", ["\\\\nas\\share\\", "\\\\nas\\share\\out", "\\\\nas\\share\\out\\r.md"]],
  ["a/b", ["a", "a/b"]],
])("the way to %s", (path, paths) => expect(splitPreviewPath(path).map((item) => item.path)).toEqual(paths));
