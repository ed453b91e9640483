/*
 * Defines the schemas of the fields that a tool's presentation is put together from. The small
 * ones go into the larger: a text into copy, a path into bindings and into the condition of a
 * rule. Each judges its own value alone, so whether a placeholder has a binding can't be decided
 * here. Variable names and path segments share one list of forbidden keys, since both serve as
 * keys of objects.
 */
import { needsOneField, nonBlankText, nonNegativeInteger, oneOf, strictRecord, withRules } from "../checkKit.ts";
import * as z from "../z.ts";

export const ToolPresentationIconKey = z.enum([
  "ArrowsDownUpIcon",
  "ArrowSquareOutIcon",
  "CameraIcon",
  "ChartBarIcon",
  "ChartLineUpIcon",
  "ChatCircleDotsIcon",
  "ChatTextIcon",
  "ChatsCircleIcon",
  "CheckCircleIcon",
  "ClockClockwiseIcon",
  "CodeIcon",
  "CompassIcon",
  "CrosshairIcon",
  "CursorClickIcon",
  "DatabaseIcon",
  "DownloadSimpleIcon",
  "FilePlusIcon",
  "FileTextIcon",
  "GlobeIcon",
  "HourglassIcon",
  "ListChecksIcon",
  "ListBulletsIcon",
  "MagnifyingGlassIcon",
  "PackageIcon",
  "PencilSimpleIcon",
  "PlugsConnectedIcon",
  "PresentationChartIcon",
  "PuzzlePieceIcon",
  "SlidersHorizontalIcon",
  "SquaresFourIcon",
  "StackIcon",
  "StorefrontIcon",
  "TableIcon",
  "TabsIcon",
  "TerminalIcon",
  "TextAlignLeftIcon",
  "TextTIcon",
  "UploadSimpleIcon",
  "UsersThreeIcon",
  "XIcon",
]);
export type ToolPresentationIconKey = z.infer<typeof ToolPresentationIconKey>;

export const PresentationSurface = z.enum(["tool-card", "process-line"]);
export type PresentationSurface = z.infer<typeof PresentationSurface>;

/**
 * A builtin key is one run of characters after its prefix; the other two kinds need a part on each
 * side of "#". So "mcp:shop#orders/list" passes and "mcp:shop" doesn't. A slash may stand after
 * the "#" but not before it.
 */
export const PresentationTargetKey = z
  .string()
  .regex(
    /^(?:builtin:[\w./-]+|(?:mcp|dunmere):[\w.-]+#[\w./:-]+)$/,
    "targetKey must be a fully-qualified builtin, mcp, or dunmere identifier",
  );
export type PresentationTargetKey = z.infer<typeof PresentationTargetKey>;

/** A tool of an MCP server or of the data service, as opposed to one of the agent's own. */
export const isRemoteTargetKey = (targetKey: string) =>
  targetKey.startsWith("mcp:") || targetKey.startsWith("dunmere:");

export const PresentationText = nonBlankText.max(4000);
export type PresentationText = z.infer<typeof PresentationText>;

/** The status line of a call in each state: templates whose placeholders are names in braces. */
export const PresentationCopy = withRules(
  strictRecord({
    running: PresentationText.optional(),
    completed: PresentationText.optional(),
    failed: PresentationText.optional(),
    cancelled: PresentationText.optional(),
  }),
  needsOneField("Copy must configure at least one state"),
);
export type PresentationCopy = z.infer<typeof PresentationCopy>;

/**
 * As keys, these can reach an object's prototype or constructor instead of its data. They are
 * compared exactly, as JavaScript compares keys.
 */
const UNSAFE_KEYS = new Set(["__proto__", "constructor", "prototype"]);
/**
 * Keep these in lower case: a segment is lowered before it is looked up, so an entry with a
 * capital would never match.
 */
const SENSITIVE_KEYS = new Set(["apikey", "token", "password", "secret", "authorization", "cookie"]);

/**
 * Braces delimit a placeholder, so a template could never refer to a name that holds one. The
 * forbidden keys are refused because a name becomes a key of the bindings.
 */
export const TemplateVariableName = nonBlankText
  .max(120)
  .regex(/^[^{}]*$/, "Template variable cannot contain braces")
  .refine((name) => !UNSAFE_KEYS.has(name), "Unsafe template variable");
export type TemplateVariableName = z.infer<typeof TemplateVariableName>;

/** The way to a value in a call's arguments: object keys and list indexes. */
export const PresentationPath = z
  .array(
    withRules(oneOf([nonBlankText.max(240), nonNegativeInteger]), (segment, report) => {
      // A number is a list index, and the key lists have nothing to say about it.
      if (typeof segment !== "string") return;
      if (UNSAFE_KEYS.has(segment)) report([], "Unsafe path segment");
      if (SENSITIVE_KEYS.has(segment.toLowerCase())) report([], "Sensitive path segment");
    }),
  )
  .min(1)
  .max(32);
export type PresentationPath = z.infer<typeof PresentationPath>;

export const PresentationBinding = strictRecord({
  path: PresentationPath,
  formatter: z.enum(["amazonAdsTargetExpression", "basename", "join", "urlHostPath"]).optional(),
});
export type PresentationBinding = z.infer<typeof PresentationBinding>;

/**
 * The compared value is a plain string, so an empty one is a valid condition, while a number or a
 * boolean is refused. The copy is required and must set at least one state.
 */
export const PresentationRule = strictRecord({
  when: strictRecord({ path: PresentationPath, equals: z.string().max(4000) }),
  copy: PresentationCopy,
});
export type PresentationRule = z.infer<typeof PresentationRule>;
