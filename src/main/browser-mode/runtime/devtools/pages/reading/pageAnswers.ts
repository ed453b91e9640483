import { openRecord, PageSnapshot, SeenThing, z } from "@korvane/protocol";

// What the scripts answer that we run in store pages, beside what the agent's tools tell. It is checked on arrival: the
// page's own can change it.

/** In pixels of the viewport. */
export const PointAnswer = openRecord({ x: z.number(), y: z.number() });
export type Point = z.infer<typeof PointAnswer>;

/** What is on show, from one height of the page to another. */
const Screen = openRecord({ top: z.number(), bottom: z.number() });
export type Screen = z.infer<typeof Screen>;

/** It stands in the text as "@[index]". */
const FrameAnswer = openRecord({ index: z.number(), screen: Screen, isInMiddle: z.boolean() });
export type FrameAnswer = z.infer<typeof FrameAnswer>;
const frames = z.array(FrameAnswer);
export const TextAnswer = openRecord({ url: z.string(), text: z.string(), frames });
export type TextAnswer = z.infer<typeof TextAnswer>;
export const LookAnswer = PageSnapshot.extend({ frames });
export type LookAnswer = z.infer<typeof LookAnswer>;

/** Only the user can choose a file, and a click opens the system's dialog. */
const FileField = openRecord({ takesFile: z.literal(true) });

/** Where the point lies in the frame there. */
const inFrame = PointAnswer.optional();
export const SeenThingAnswer = z.union([FileField, SeenThing.extend({ inFrame })]);
export type SeenThingAnswer = z.infer<typeof SeenThingAnswer>;

/** Of a press: the address to which a link leads. */
export const HereAnswer = openRecord({ url: z.string().optional(), inFrame, hasKeyboard: z.boolean().optional() });
export type HereAnswer = z.infer<typeof HereAnswer>;

/** The letters of an editor, from one up to another, that give way to a text. */
const Change = openRecord({ from: z.number(), to: z.number(), text: z.string() });
export type Change = z.infer<typeof Change>;

/** The text that a field is to hold, and whether it does already. */
export const PreparedFieldAnswer = openRecord({
  expected: z.string(),
  /** It is still to be typed there. */
  takesKeys: z.boolean().optional(),
  /** What is still to be done for that in an editor. */
  changes: z.array(Change).optional(),
  /** Of the browser, for a new line there. */
  lineCommand: z.string().optional(),
  /** The page may hear of nothing, and not save what it failed to save before. */
  isUnchanged: z.boolean().optional(),
  /** What it held, if the person has typed there since the agent's last look. */
  unread: z.string().optional(),
});
export type PreparedField = z.infer<typeof PreparedFieldAnswer>;

/** The value is missing where it is a secret. */
export const FieldContentAnswer = openRecord({ isExpected: z.boolean(), value: z.string().optional() });
export type FieldContent = z.infer<typeof FieldContentAnswer>;

/** Why the input was kept from the page, if it was. */
export const EndedInputAnswer = openRecord({ refusal: z.string().optional() });
