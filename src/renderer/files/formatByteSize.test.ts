/*
 * Checks the unit limits and rounding; 2.25 × 1024³ bytes reads "2304.0 MB", since MB is the
 * largest unit.
 */
import { expect, test } from "vitest";
import { formatByteSize } from "./formatByteSize.ts";

test("sizes have the unit that reads best", () => {
  const sizes = [1023, 1536, 1024 ** 2, 2.25 * 1024 ** 3];
  expect(sizes.map((bytes) => formatByteSize(bytes))).toEqual(["1023 B", "1.5 KB", "1.0 MB", "2304.0 MB"]);
  expect(formatByteSize(1536, { kilobyteDecimals: 0 })).toBe("2 KB");
});
