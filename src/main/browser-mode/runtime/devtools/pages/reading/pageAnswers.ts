import { openRecord, z } from "@korvane/protocol";

// What the scripts answer that we run in store pages. It is checked on arrival: the page's own can change it.

/** In pixels of the viewport. */
export const PointAnswer = openRecord({ x: z.number(), y: z.number() });
export type Point = z.infer<typeof PointAnswer>;

/** What stands beside a control's role and name. A password is never told. */
const ElementState = openRecord({
  /** Such as "checked, disabled". */
  state: z.string().optional(),
  /** What a field holds, and of a choice the option that is chosen. */
  value: z.string().optional(),
});
export type ElementState = z.infer<typeof ElementState>;

/** The point is the element's centre. The index holds until the next snapshot of its page. */
const ClickableElement = openRecord({
  index: z.int(),
  role: z.string(),
  name: z.string(),
  ...ElementState.shape,
  ...PointAnswer.shape,
  /** What else stands in its row. Only where other elements have the same name. */
  row: z.string().optional(),
  /**
   * Of this field: the name of the button that sends its form, which may stand far below. Without one, the form's place
   * among those of the page.
   */
  form: z.string().optional(),
  /** That of the form which this button submits, as Enter would. */
  submits: z.string().optional(),
});

export const SnapshotAnswer = openRecord({
  url: z.string().catch(""),
  title: z.string().catch(""),
  /** What a person reads there, with the elements as "@[index text]". */
  text: z.string().catch(""),
  elements: z.array(ClickableElement).catch([]),
  /** How far the page goes on below what is on screen. */
  screensBelow: z.number().optional(),
  /** What has come and gone since the last one, such as a message. */
  shownMeanwhile: z.string().optional(),
});
export type PageSnapshot = z.infer<typeof SnapshotAnswer>;

/** Only the user can choose a file, and a click opens the system's dialog. */
const FileField = openRecord({ takesFile: z.literal(true) });

/** What a click or a text would reach, as the user is told before allowing it. */
const SeenThing = openRecord({
  name: z.string(),
  /** Its row, or the headings above it. */
  beside: z.string(),
  /** A page within the page, which can't be read. */
  isFrame: z.boolean().optional(),
});
export type SeenThing = z.infer<typeof SeenThing>;

export const SeenThingAnswer = z.union([FileField, SeenThing]);
export type SeenThingAnswer = z.infer<typeof SeenThingAnswer>;

/** The text that a field is to hold, and whether it does already. */
export const PreparedFieldAnswer = openRecord({
  expected: z.string(),
  isFilled: z.boolean(),
  /** The page may hear of nothing, and not save what it failed to save before. */
  isUnchanged: z.boolean().optional(),
});
export type PreparedField = z.infer<typeof PreparedFieldAnswer>;

/** The value is missing where it is a secret. */
export const FieldContentAnswer = openRecord({ isExpected: z.boolean(), value: z.string().optional() });
export type FieldContent = z.infer<typeof FieldContentAnswer>;

/** Why the input was kept from the page, if it was. */
export const EndedInputAnswer = openRecord({ refusal: z.string().optional() });
