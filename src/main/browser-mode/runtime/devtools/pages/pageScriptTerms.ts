// What the main process and the scripts that it runs in store pages agree on.

export const ELEMENT_INDEX_ATTRIBUTE = "data-bm-idx";

/** Which page an address stands for. A plain fragment is a place in it; other fragments name pages of their own. */
export const pageAddressOf = (url: string) => url.replace(/#(?![!/]).*$/, "");

/** In pixels of the viewport. */
export interface Point {
  x: number;
  y: number;
}

/** What stands beside a control's role and name. A password is never told. */
export interface ElementState {
  label?: string;
  /** Such as "checked, disabled". */
  state?: string;
  /** What a field holds, and of a choice the option that is chosen. */
  value?: string;
}

/** The point is the element's centre. The index holds until the next snapshot of its page. */
export interface ClickableElement extends Point, ElementState {
  index: number;
  role: string;
  name: string;
  /** What else stands in its row. Only where other elements have the same name. */
  row?: string;
}

/** Pages draw their lists anew into the same elements. By these an element is known to be the one that was seen. */
export interface ElementTraits {
  label: string;
  /** How far up the page's tree the row lies that tells it from others of its name; 0 when it has none. */
  rowHeight: number;
  rowText: string;
}

export interface PageSnapshot {
  url: string;
  title: string;
  /** How far the page goes on below what is on screen. */
  screensBelow?: number;
  elements: ClickableElement[];
}

/** A snapshot as it is kept, for comparison with what the page has become. */
export interface SeenPage extends PageSnapshot {
  elements: (ClickableElement & { traits: ElementTraits })[];
}

/** An element as it was in the snapshot of the page at this address. */
export interface SeenElement {
  url: string;
  index: number;
  traits: ElementTraits;
}

/** Only the user can choose a file, and a click opens the system's dialog. */
export interface FileField {
  takesFile: true;
}

/** The text that a field is to hold, and whether it does already. */
export interface PreparedField {
  expected: string;
  isFilled: boolean;
}

/** The value is missing where it is a secret. */
export interface FieldContent {
  isExpected: boolean;
  value?: string;
}

export interface PageActions {
  setPageIdentity(pageId: string): void;
  requireAddress(seenUrl: string): void;
  holdsTypedText(): boolean;
  /** For a link only, and one whose new page doesn't know this one: it is the same page whichever way it opens. */
  opensTabAt(point: Point): boolean;
  /** These three fail when the page or the element is no longer what was seen. */
  elementPoint(seen: SeenElement): Point | FileField;
  missesNextPress(seen: SeenElement): Promise<boolean>;
  /** Focuses the field. One that takes no typed characters gets the text as its value; any other is emptied. */
  prepareField(seen: SeenElement, text: string): PreparedField | FileField;
  readPreparedField(expected: string): Promise<FieldContent>;
  markCapturing(isCapturing: boolean): void;
  scrollToElement(index: number): void;
  scrollWindow(deltaX: number, deltaY: number): void;
  scrollByScreen(direction: 1 | -1): void;
  /** All of it without a length, which arrives as null. */
  visibleText(maxLength?: number | null): string;
}
