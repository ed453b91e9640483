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
  /**
   * Of this field: the name of the button that sends its form, which may stand far below. Without one, the form's place
   * among those of the page.
   */
  form?: string;
  /** That of the form which this button submits, as Enter would. */
  submits?: string;
}

export interface PageSnapshot {
  url: string;
  title: string;
  /** How far the page goes on below what is on screen. */
  screensBelow?: number;
  /** What has come and gone since the last one, such as a message. */
  shownMeanwhile?: string;
  /** What a person reads there, with the elements as "@[index text]". */
  text: string;
  elements: ClickableElement[];
}

/** What a click or a text would reach, as the user is told before allowing it. */
export interface SeenThing {
  name: string;
  /** Its row, or the headings above it. */
  beside: string;
  /** A page within the page, which can't be read. */
  isFrame?: boolean;
}

/** Of the last picture. The address is that of the page that was looked at, if it was. */
export interface SeenPoint extends Point {
  seenUrl?: string;
}

/** Only the user can choose a file, and a click opens the system's dialog. */
export interface FileField {
  takesFile: true;
}

/** The text that a field is to hold, and whether it does already. */
export interface PreparedField {
  expected: string;
  isFilled: boolean;
  /** The page may hear of nothing, and not save what it failed to save before. */
  isUnchanged?: boolean;
}

/** The value is missing where it is a secret. */
export interface FieldContent {
  isExpected: boolean;
  value?: string;
}

export interface MousePress extends Point {
  type: string;
  button: string;
  clickCount: number;
}

export interface PageActions {
  pressByScript(press: MousePress): boolean;
  setPageIdentity(pageId: string): void;
  holdsTypedText(): boolean;
  /** The one that the agent has filled in. */
  leaveField(): void;
  /** A new tab would take the keyboard from whoever types elsewhere. Gives the address of a link that is kept from it. */
  openHere(point: Point): string | undefined;
  /** Fails when that is no longer what the agent has seen, or has named by `beside`, as do the next two and `prepareField`. */
  describeTarget(
    target: (SeenPoint | { elementIndex: number; isPress: boolean }) & { beside?: string },
  ): SeenThing | FileField;
  /** A point at which a click reaches it. */
  aimAtElement(index: number): Point;
  aimAtPoint(point: SeenPoint): void;
  /** From then on, a press that would reach something else than was aimed at is kept from the page. */
  guardPress(): void;
  /** Where that point of what is pressed lies by now. */
  followed(point: Point): Point;
  /** The same for an Enter in the field that was filled last. */
  guardEnter(): void;
  /** Gives why the input was kept from the page, if it was. */
  endInput(): { refusal?: string };
  /** Focuses the field. One that takes no typed characters gets the text as its value; any other is emptied. */
  prepareField(index: number, text: string, isPress: boolean): Promise<PreparedField>;
  readPreparedField(expected: string): Promise<FieldContent>;
  /** Gives how many pixels of the screen one of the page's takes. */
  markCapturing(isCapturing: boolean, isWholePage: boolean): number;
  scrollToElement(index: number): void;
  scrollWindow(deltaX: number, deltaY: number): void;
  /** Whether anything has moved. */
  scrollByScreen(direction: 1 | -1): boolean;
  /** Those that hide a part of what they hold. */
  findCuttingBoxes(): unknown;
  /** Which of them the page scrolls itself. */
  noteWheelBoxes(indexes: number[]): void;
  /** All of it without a length, which arrives as null. */
  visibleText(maxLength?: number | null): string;
}
