/*
 * Checks how single columns of a field's row shape the form field made from it. Each case lays a
 * few columns over the fixture's row and compares only the properties it is about; one last test
 * compares a whole field.
 */
import { expect, test } from "vitest";
import type { ScenarioField } from "./catalogRecords.ts";
import type { ScenarioFieldRecord } from "./templateFileRecords.ts";
import { makeFieldRecord } from "./templateRows.fixture.ts";
import { toScenarioField } from "./toScenarioField.ts";

const options = (...texts: string[]) => texts.map((text) => ({ label: text, value: text }));
const markets = options("美国", "加拿大", "英国", "德国", "法国", "日本", "其他");
/**
 * JSON text, as the column stores a list; the mapper has to parse it.
 */
const periods = '["近7天", "近30天", "自定义"]';

// A row is the case's name, the columns that differ from the fixture's, and the expected part of
// the result. The fixture's control is 下拉单选, a choice control, which is why the cases on custom
// options needn't set one.
test.each<[string, Partial<ScenarioFieldRecord>, Partial<ScenarioField>]>([
  ["braces leave the key", { 变量名: "{{ 站点 }}" }, { templateKey: "站点", label: "站点", options: markets }],
  ["a nameless field is keyed by its id", { 变量名: null }, { templateKey: "recField" }],
  ["so is one of braces alone", { 变量名: "{{}}" }, { templateKey: "recField" }],
  [
    "a platform's default is its only option",
    { 变量名: "平台", 数据源配置: "默认: 亚马逊 VC" },
    { defaultValue: "Amazon VC", options: options("Amazon VC") },
  ],
  [
    "a default keeps its remark",
    { 数据源配置: "默认：美国；可改" },
    { defaultValue: "美国；可改", options: undefined },
  ],
  ["the stored default wins", { 数据源配置: "默认：美国；可改", 默认值: "英国" }, { defaultValue: "英国" }],
  ["a broken list gives no options", { 变量名: "目标市场", 数据源配置: '["美国"' }, { options: undefined }],
  ["a list of numbers is passed over", { 变量名: "目标市场", 数据源配置: " [1, 2]" }, { options: markets }],
  [
    "a custom time range is picked from a calendar",
    { 变量名: "时间范围", 数据源配置: periods },
    { options: options("近7天", "近30天", "自定义"), customOptionValue: "自定义", customInput: "dateRange" },
  ],
  ["also with the words reversed", { 校验规则: "周期须填日期", 数据源配置: periods }, { customInput: "dateRange" }],
  ["but not across columns", { 变量名: "时间", 展示标题: "范围", 数据源配置: periods }, { customInput: "text" }],
  [
    "a custom option may carry a bracketed note only",
    { 数据源配置: '["其他平台", "其他（）", "其他（请补充说明）"]' },
    { customOptionValue: "其他（请补充说明）" },
  ],
  ["a date stays a date", { 控件类型: ["日期"], 校验规则: "YYYY-MM-DD" }, { type: "date" }],
  ["unless it names a range", { 控件类型: ["日期"], 帮助文案: "如 YYYY-MM-DD 至 YYYY-MM-DD" }, { type: "dateRange" }],
  [
    "a reference is an ASIN or an address",
    { 控件类型: ["单选切换器+共用单行文本输入框"], 数据源配置: "ASIN / URL 切换" },
    { type: "typedReference", options: options("ASIN", "URL") },
  ],
  [
    "stores are fetched for a platform",
    { 变量名: "店铺", 数据源类型: ["接口"] },
    { dataSource: { kind: "api", resolver: "storeAccounts", dependsOn: "平台" } },
  ],
  ["fixed stores are not fetched", { 变量名: "店铺", 数据源类型: ["固定值"] }, { dataSource: undefined }],
  ["nor is an unknown source", { 变量名: "constructor", 数据源类型: ["接口"] }, { dataSource: undefined }],
])("%s", (_name, columns, expected) => {
  // An expected `undefined` is checked too, so those cases fail if options or a data source turn
  // up.
  expect(toScenarioField(makeFieldRecord(columns))).toMatchObject(expected);
});

// toEqual passes over properties that are undefined but fails on extra ones with a value. The
// market list holds 其他, so a custom option would show up here if the control weren't looked at.
test("an unknown control is a text field, which has no custom option", () => {
  expect(toScenarioField(makeFieldRecord({ 变量名: "站点", 控件类型: ["滑块"], 帮助文案: "帮助" }))).toEqual({
    id: "recField",
    templateKey: "站点",
    label: "站点",
    type: "text",
    required: false,
    placeholder: "帮助",
    options: markets,
  });
});
