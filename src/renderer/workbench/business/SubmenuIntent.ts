import { type Box, isInSubmenuSafeArea, isPointInRect, type Point } from "./submenuSafeArea.ts";

export interface Branch {
  id: string;
  trigger: Pick<HTMLElement, "getBoundingClientRect">;
}

interface Surroundings<Shown> {
  /** The open panel, and the part of it that holds its items. */
  measure(): { panel: Box; content: Box } | null;
  show(branch: Shown | null): void;
}

const SUBMENU_CLOSE_DELAY_MS = 120;
const SUBMENU_SWITCH_DELAY_MS = 200;

/** Decides which branch's panel is open, so that the pointer can cross other branches on its way there. */
export class SubmenuIntent<Shown extends Branch> {
  private shown: Shown | null = null;
  /** Where the pointer left the open branch, while it may be on its way to the panel. */
  private transitSource: Point | null = null;
  /** The branch under the pointer, which opens if the pointer rests there or turns away from the panel. */
  private pending: { branch: Shown; timer: ReturnType<typeof setTimeout> } | null = null;
  private closeTimer: ReturnType<typeof setTimeout> | undefined;

  constructor(private readonly surroundings: Surroundings<Shown>) {}

  open(branch: Shown): void {
    this.stay();
    if (branch.id !== this.shown?.id) this.show(branch);
  }

  close(): void {
    this.stay();
    if (this.shown) this.show(null);
  }

  enterBranch(branch: Shown, point: Point): void {
    if (branch.id !== this.shown?.id && this.isOnItsWay(point)) this.switchLater(branch);
    else this.open(branch);
  }

  leaveBranch(id: string, point: Point): void {
    if (this.pending?.branch.id === id) this.cancelSwitch();
    if (this.shown?.id !== id) return;
    this.cancelClose();
    this.transitSource = point;
  }

  /** The pointer has arrived: nothing closes or switches. */
  stay(): void {
    this.cancelSwitch();
    this.cancelClose();
    this.transitSource = null;
  }

  closeSoon(): void {
    this.stay();
    this.closeTimer = setTimeout(() => this.close(), SUBMENU_CLOSE_DELAY_MS);
  }

  movePointer(point: Point): void {
    const panel = this.surroundings.measure()?.panel;
    if (!this.shown || !panel) return;
    if (isPointInRect(point, panel) || isPointInRect(point, this.shown.trigger.getBoundingClientRect())) {
      this.stay();
    } else if (this.isOnItsWay(point)) {
      this.cancelClose();
      if (this.pending) this.switchLater(this.pending.branch);
    } else if (this.pending) {
      this.open(this.pending.branch);
    } else if (this.closeTimer === undefined) {
      this.closeSoon();
    }
  }

  private isOnItsWay(point: Point): boolean {
    const content = this.transitSource && this.surroundings.measure()?.content;
    return Boolean(content && this.transitSource && isInSubmenuSafeArea(point, this.transitSource, content));
  }

  private switchLater(branch: Shown): void {
    this.cancelSwitch();
    this.cancelClose();
    this.pending = { branch, timer: setTimeout(() => this.open(branch), SUBMENU_SWITCH_DELAY_MS) };
  }

  private show(branch: Shown | null): void {
    this.shown = branch;
    this.surroundings.show(branch);
  }

  private cancelSwitch(): void {
    clearTimeout(this.pending?.timer);
    this.pending = null;
  }

  private cancelClose(): void {
    clearTimeout(this.closeTimer);
    this.closeTimer = undefined;
  }
}
