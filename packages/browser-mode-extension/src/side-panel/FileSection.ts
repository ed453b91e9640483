import { askServer, tellServer } from "../browserServer.ts";
import { element } from "../element.ts";
import type { Texts } from "../texts.ts";
import type { Actions } from "./Actions.ts";

/** The files that were chosen, pasted or made of a page, each with its path on this computer. */
export class FileSection {
  readonly element: HTMLElement;
  private readonly list = element("ul", { className: "card" });

  constructor(
    private readonly texts: Texts,
    private readonly actions: Actions,
  ) {
    this.element = element(
      "section",
      { className: "stack", ariaLabel: texts.files },
      element("h2", {}, texts.files),
      element("small", {}, texts.filesHint),
      element(
        "div",
        { className: "buttons" },
        actions.button(texts.chooseFile, "", () => this.pick("/pick-file")),
        actions.button(texts.chooseFolder, "", () => this.pick("/pick-directory")),
      ),
      this.list,
    );
  }

  /** Gives the bytes a path, and lists them. */
  async save(file: File): Promise<string> {
    const upload = { method: "POST", body: file };
    const { path } = await askServer<{ path: string }>("/save-clipboard-file", { name: file.name }, upload);
    this.add(file.name, path);
    return path;
  }

  private async pick(route: string): Promise<void> {
    const picked = await askServer<{ path: string; name: string } | { path: null }>(route);
    if (picked.path !== null) this.add(picked.name, picked.path);
  }

  private add(name: string, path: string): void {
    const { texts, actions } = this;
    const label = element("span", { className: "line" }, name);
    const buttons = element(
      "div",
      { className: "buttons" },
      actions.button(texts.openInKorvane, "small", () => tellServer("/open-path", { path })),
      actions.button(texts.showInFolder, "small", () => tellServer("/show-item-in-folder", { path })),
    );
    const heading = element("div", {}, label, element("small", { className: "path" }, path));
    this.list.prepend(element("li", { className: "stack" }, heading, buttons));
  }
}
