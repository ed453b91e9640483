// What the main process and the scripts that it runs in store pages agree on.

export const ELEMENT_INDEX_ATTRIBUTE = "data-bm-idx";

/** In pixels of the viewport. */
export interface Point {
  x: number;
  y: number;
}

/** The point is the element's centre. The index holds until the next snapshot of its page. */
export interface ClickableElement extends Point {
  index: number;
  role: string;
  name: string;
}

export interface PageSnapshot {
  url: string;
  title: string;
  elements: ClickableElement[];
}

export interface PageActions {
  setPageIdentity(pageId: string): void;
  elementPoint(index: number): Point;
  missesNextPress(index: number): Promise<boolean>;
  /** Null when the selector finds nothing that could be clicked. */
  selectorPoint(selector: string): Point | null;
  /** Focuses the field. One that takes no typed characters gets the text as its value; any other is emptied. */
  prepareField(index: number, text: string): "filled" | "emptied";
  markCapturing(isCapturing: boolean): void;
  scrollToElement(index: number): void;
  scrollWindow(deltaX: number, deltaY: number): void;
  visibleText(maxLength: number): string;
}
