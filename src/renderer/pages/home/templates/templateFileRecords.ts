// What the files of resources/task-templates may hold; the README there explains each column.
// Pages use the files unchecked and import only the types, so no check here may trim, convert or give a default.
import { maybeText, nonEmptyText, oneOf, positiveInteger, strictRecord, z } from "@korvane/protocol";

const texts = z.array(z.string());
const recordId = z.string().regex(/^rec[A-Za-z0-9]+$/);

export const ScenarioFieldRecord = strictRecord({
  record_id: recordId,
  变量名: maybeText,
  字段顺序: z.int().nullish(),
  展示标题: maybeText,
  帮助文案: maybeText,
  控件类型: texts,
  数据源类型: texts,
  数据源配置: maybeText,
  是否必填: z.boolean(),
  校验规则: maybeText,
  默认值: maybeText,
});
export type ScenarioFieldRecord = z.infer<typeof ScenarioFieldRecord>;

export const MediaUploadRule = strictRecord({
  maxFiles: positiveInteger,
  maxBytes: positiveInteger,
  extensions: texts,
});
export type MediaUploadRule = z.infer<typeof MediaUploadRule>;

export const MediaFieldSettings = strictRecord({
  control: z.enum(["imageTypes", "aPlusTypes", "pills", "duration", "videoReference"]).optional(),
  /** The image type that must be chosen for the field to show. */
  visibleWhen: z.string().optional(),
  min: z.number().optional(),
  max: z.number().optional(),
  maxLength: z.number().optional(),
  upload: MediaUploadRule.optional(),
});
export type MediaFieldSettings = z.infer<typeof MediaFieldSettings>;

const MediaField = strictRecord({
  id: recordId,
  templateKey: z.string(),
  promptAliases: texts.optional(),
  label: z.string(),
  type: z.enum(["image", "file", "text", "textarea", "singleSelect", "multiSelect", "number"]),
  required: z.boolean().optional(),
  placeholder: z.string().optional(),
  defaultValue: oneOf([z.string(), texts]).optional(),
  options: z.array(strictRecord({ label: z.string(), value: z.string() })).optional(),
  customOptionValue: z.string().optional(),
  customInput: z.literal("text").optional(),
  media: MediaFieldSettings.optional(),
});

/** One template, with its fields inside it. */
export const TemplateFile = strictRecord({
  record_id: recordId,
  场景序号: positiveInteger,
  场景标题: nonEmptyText,
  场景描述: nonEmptyText,
  所属领域: z.array(strictRecord({ id: recordId })),
  是否精选: z.boolean(),
  推荐提示词: maybeText,
  推荐提示词示例: maybeText,
  提示词参数字段: z.array(ScenarioFieldRecord),
  media: strictRecord({ isFeatured: z.boolean(), promptTemplate: z.string(), fields: z.array(MediaField) }).optional(),
});
export type TemplateFile = z.infer<typeof TemplateFile>;

/** What belongs to no single template. */
export const CatalogFile = strictRecord({
  version: nonEmptyText,
  mediaSource: strictRecord({ baseUrl: z.string(), documentUrl: z.string(), fetchedAt: nonEmptyText }),
  spareFields: z.array(ScenarioFieldRecord),
});
export type CatalogFile = z.infer<typeof CatalogFile>;
