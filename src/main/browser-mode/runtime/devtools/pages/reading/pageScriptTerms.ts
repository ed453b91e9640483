import type {
  Change,
  FieldContent,
  HereAnswer,
  Point,
  PreparedField,
  SeenThingAnswer,
  TextAnswer,
} from "./pageAnswers.ts";

// What the main process and the scripts that it runs in store pages agree on.

export const ELEMENT_INDEX_ATTRIBUTE = "data-bm-idx";
/** A page within the page. */
export const FRAME = "iframe, frame";
/** The document has those of its last text under this name. */
export const FRAMES = "korvane.frames";
export const UNREAD = "not read; a picture shows it";

/** Which page an address stands for. A plain fragment is a place in it; other fragments name pages of their own. */
export const pageAddressOf = (url: string) => url.replace(/#(?![!/]).*$/, "");

/** Of the last picture. The address is that of the page that was looked at, if it was. */
export interface SeenPoint extends Point {
  seenUrl?: string;
}

export interface MousePress extends Point {
  type: string;
  button: string;
  clickCount: number;
  /** The page around a frame has it. */
  hasKeyboard?: boolean;
}

export interface PageActions {
  pressByScript(press: MousePress): boolean;
  setPageIdentity(pageId: string): void;
  /** The person's. */
  holdsTypedText(): boolean;
  holdsAgentsTexts(): boolean;
  /** The one that the agent has filled in. */
  leaveField(): void;
  /** A new tab would take the keyboard from whoever types elsewhere. Gives the address of a link to one. */
  openHere(point: Point, isFilledIn: boolean): HereAnswer;
  /** Fails where `recognise` does, as do the next two and `prepareField`. */
  describeTarget(
    target: (SeenPoint | { elementIndex: number; isPress: boolean }) & { beside?: string },
  ): SeenThingAnswer;
  /** A point at which a click reaches it. */
  aimAtElement(index: number): Promise<Point>;
  /** Fails where `recognise` does. */
  findFrame(index: number): unknown;
  /** Also one that has gone since the last look. */
  seenElement(index: number): unknown;
  middleOfWindow(): unknown;
  /** Fails when it isn't what was aimed at. */
  frameAt(point: Point): unknown;
  aimAtPoint(point: SeenPoint): void;
  /** From then on, a press that would reach something else than was aimed at is kept from the page. */
  guardPress(): void;
  /** Where that point of what is pressed lies by now. */
  followed(point: Point): Point;
  /** From then on, no key goes anywhere else than into the prepared field. */
  guardKeys(): Promise<void>;
  /** The same for an Enter in the field that was filled last. */
  guardEnter(): Promise<void>;
  /** Gives why the input was kept from the page, if it was. */
  endInput(): { refusal?: string };
  /** Focuses the field, and tells what is still to be typed there. One that takes no typed characters gets the text as its value. */
  prepareField(index: number, text: string, isPress: boolean): Promise<PreparedField>;
  /** To a frame in which the agent is to write. */
  lendFocus(): void;
  /** To whoever writes in the page, which hears none of the keys that a frame gets. */
  returnFocus(): void;
  /** In the editor that was prepared. */
  selectChange(change: Change): Promise<void>;
  readPreparedField(expected: string): Promise<FieldContent>;
  /** Gives how many pixels of the screen one of the page's takes. */
  markCapturing(isCapturing: boolean, isWholePage: boolean): number;
  /** Gives where the pointer reaches it, if anywhere. */
  scrollToElement(index: number): Point | undefined;
  scrollWindow(deltaX: number, deltaY: number): void;
  /** Whether anything has moved. Nothing, when a frame in the middle may. */
  scrollByScreen(direction: 1 | -1): boolean | undefined;
  /** Those that hide a part of what they hold. */
  findCuttingBoxes(): unknown;
  /** Which of them the page scrolls itself. */
  noteWheelBoxes(indexes: number[]): void;
  /** All of it without a length, which arrives as null. */
  visibleText(maxLength?: number | null): TextAnswer;
}
