import { ServerRefusal } from "../browserServer.ts";
import { element } from "../element.ts";
import type { Texts } from "../texts.ts";

/** What the person asks of the panel, and the one line that says when it failed. */
export class Actions {
  readonly failureLine = element("p", { className: "notice bad", role: "alert" });

  constructor(private readonly texts: Texts) {}

  /** A second press while the first is at work does nothing. */
  button(label: string, className: string, work: () => Promise<unknown>): HTMLButtonElement {
    const button = element("button", { className }, label);
    button.onclick = async () => {
      if (button.ariaBusy) return;
      button.ariaBusy = "true";
      await this.run(work);
      button.ariaBusy = null;
    };
    return button;
  }

  async run(work: () => Promise<unknown>): Promise<void> {
    this.failureLine.textContent = "";
    try {
      await work();
    } catch (error) {
      this.failureLine.textContent = this.describe(error);
      this.failureLine.scrollIntoView({ block: "nearest" });
    }
  }

  private describe(error: unknown): string {
    const { unreachable, pageGone, tooLarge, refused } = this.texts;
    if (!(error instanceof ServerRefusal)) return unreachable;
    return { 404: pageGone, 413: tooLarge }[error.status] ?? refused;
  }
}
