/*
 * Passes the built-in files through the check, then breaks them one text at a time and expects an
 * error that names the spot.
 */
import { expect, test } from "vitest";
import { builtInTemplateFiles } from "./builtInTemplateFiles.ts";
import { checkTemplateFiles } from "./checkTemplateFiles.ts";

test("the built-in files pass", () => {
  expect(() => checkTemplateFiles(builtInTemplateFiles)).not.toThrow();
});

test.each([
  ['"默认值"', '"默认"', /1-listing\/3-new-listing\.json › 提示词参数字段 › 0 › Unrecognized key: "默认"/],
  ['"maxFiles":6', '"maxFiles":0', /1-product-image-set\.json › media › fields › 0 › media › upload › maxFiles/],
  ['"fetchedAt":"2026-10-19"', '"fetchedAt":1', /catalog\.json › mediaSource › fetchedAt/],
  ["recVisual1Field1", "recAds1Field1", "The id recAds1Field1 is used more than once"],
  ["{{图片计划}}", "{{图片安排}}", "场景 “recvvKnj9eIB6c” 未找到变量 “图片安排” 的字段绑定"],
])("changing %s to %s is refused", (right, wrong, message) => {
  // Only the first match is replaced, and it is sought in compact JSON, so the patterns have no
  // space after a colon.
  const edited = JSON.parse(JSON.stringify(builtInTemplateFiles).replace(right, wrong));
  expect(() => checkTemplateFiles(edited)).toThrow(message);
});
