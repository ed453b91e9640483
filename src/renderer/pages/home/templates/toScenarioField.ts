/*
 * Maps a field's stored row to the field of a form. The template key is worked out first, since
 * the prompt aliases, the data source and the standard option lists are looked up by it. The
 * options come next, from the row's source column or a standard list, and the custom option is
 * then looked for among them.
 */
import type { FieldDataSource, ScenarioField, ScenarioFieldOption, ScenarioFieldType } from "./catalogRecords.ts";
import type { ScenarioFieldRecord } from "./templateFileRecords.ts";

const MARKET_OPTIONS = ["美国", "加拿大", "英国", "德国", "法国", "日本", "其他"];
const LANGUAGE_OPTIONS = ["英语", "德语", "法语", "西班牙语", "日语", "其他"];

/**
 * Keys are in the form that normalizePlatformName gives, lower case and without spaces, or they
 * would never match.
 */
const PLATFORM_ALIASES = new Map([
  ["亚马逊广告", "Amazon Ads"],
  ["亚马逊sc", "Amazon SC"],
  ["亚马逊vc", "Amazon VC"],
]);

const FIELD_PROMPT_ALIASES = new Map([["分析周期", ["时间范围"]]]);

/**
 * A Map, unlike a plain object, finds nothing under a key such as "constructor".
 */
const FIELD_RESOLVERS = new Map<string, FieldDataSource>([
  ["广告账号", { kind: "api", resolver: "adsAccounts" }],
  ["店铺", { kind: "api", resolver: "storeAccounts", dependsOn: "平台" }],
  ["广告活动名称", { kind: "api", resolver: "adCampaigns", dependsOn: "广告账号" }],
]);

/**
 * Also tells which controls can have a custom option: customOption asks whether the control is a
 * key here.
 */
const CHOICE_TYPES = new Map<string | undefined, ScenarioFieldType>([
  ["下拉单选", "singleSelect"],
  ["下拉多选", "multiSelect"],
  ["单选切换器+共用单行文本输入框", "typedReference"],
]);

/** Never fails: what it doesn't know becomes a plain text field, or a field without options. */
export function toScenarioField(record: ScenarioFieldRecord): ScenarioField {
  const templateKey = fieldTemplateKey(record);
  const options = scenarioFieldOptions(record);
  return {
    id: record.record_id,
    templateKey,
    promptAliases: FIELD_PROMPT_ALIASES.get(templateKey),
    label: record.展示标题 || templateKey,
    type: scenarioFieldType(record),
    required: record.是否必填,
    placeholder: record.帮助文案 || undefined,
    defaultValue: record.默认值 || defaultFromSourceConfig(record),
    options,
    ...customOption(record, options),
    dataSource: record.数据源类型[0] === "接口" ? FIELD_RESOLVERS.get(templateKey) : undefined,
  };
}

/** "Amazon VC", "amazon_vc" and "AMAZON-VC" are one platform. */
export function normalizePlatformName(name: string): string {
  return name.toLowerCase().replace(/[\s_-]+/g, "");
}

function fieldTemplateKey(record: ScenarioFieldRecord): string {
  // `||` rather than `??`, as braces with nothing between them leave an empty string, which has to
  // fall back to the id too.
  return record.变量名?.replace(/^\{\{\s*|\s*\}\}$/g, "") || record.record_id;
}

function defaultFromSourceConfig(record: ScenarioFieldRecord): string | undefined {
  const written = record.数据源配置?.match(/^默认[：:]\s*(.+)$/)?.[1];
  // "默认: 亚马逊 VC" is cut to "亚马逊 VC", looked up as "亚马逊vc" and becomes "Amazon VC"; a text without
  // an alias stays as written.
  return written && (PLATFORM_ALIASES.get(normalizePlatformName(written)) ?? written);
}

function scenarioFieldType(record: ScenarioFieldRecord): ScenarioFieldType {
  const [control] = record.控件类型;
  if (control === "多行文本") return "textarea";
  if (control !== "日期") return CHOICE_TYPES.get(control) ?? "text";
  const isRange = [record.帮助文案, record.校验规则].some((text) => text?.includes("YYYY-MM-DD 至 YYYY-MM-DD"));
  return isRange ? "dateRange" : "date";
}

function scenarioFieldOptions(record: ScenarioFieldRecord): ScenarioFieldOption[] | undefined {
  return optionTexts(record)?.map((text) => ({ label: text, value: text }));
}

function optionTexts(record: ScenarioFieldRecord): string[] | undefined {
  const key = fieldTemplateKey(record);
  const configDefault = defaultFromSourceConfig(record);
  if (key === "平台" && configDefault) return [configDefault];

  const config = record.数据源配置?.trim() ?? "";
  if (config === "ASIN / URL 切换") return ["ASIN", "URL"];
  if (config.startsWith("[")) {
    try {
      const items: unknown[] = JSON.parse(config);
      // Text that starts with "[" can only parse to an array. One with an item that isn't a
      // string, such as [1, 2], falls through to the standard lists; an empty one passes and gives
      // an empty list.
      if (items.every((item) => typeof item === "string")) return items;
    } catch {
      // Its author meant a list of their own, so the standard lists below would be the wrong choices.
      return undefined;
    }
  }
  if (key === "目标市场" || key === "站点") return MARKET_OPTIONS;
  return key === "目标语言" ? LANGUAGE_OPTIONS : undefined;
}

function customOption(
  record: ScenarioFieldRecord,
  options: ScenarioFieldOption[] = [],
): Pick<ScenarioField, "customOptionValue" | "customInput"> {
  const custom = options.find(({ value }) => isCustomOptionValue(value));
  if (!custom || !CHOICE_TYPES.has(record.控件类型[0])) return {};
  return { customOptionValue: custom.value, customInput: isTimeRangeField(record) ? "dateRange" : "text" };
}

function isCustomOptionValue(value: string): boolean {
  // The bracketed note needs at least one character, so "其他（）" doesn't count, nor does "其他平台", but
  // "其他（请补充说明）" does.
  return /^(其他|自定义)([（(].+[）)])?$/.test(value);
}

function isTimeRangeField(record: ScenarioFieldRecord): boolean {
  const texts = [record.变量名, record.展示标题, record.帮助文案, record.校验规则];
  // Both words must stand in the same column: 时间 in the name and 范围 in the title make no range.
  return texts.some((text) => text && /时间|日期/.test(text) && /范围|周期/.test(text));
}
