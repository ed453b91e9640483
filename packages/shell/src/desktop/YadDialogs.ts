import { existsSync } from "node:fs";
import { basename } from "node:path";
import type { Dialogs, Filter, MessageBox } from "../api/dialogs.ts";
import { hasDisplay } from "../app/environment.ts";
import { ShellUnavailableError } from "../ShellUnavailableError.ts";
import { enterSaves } from "./enterSaves.ts";
import type { Outcome, Programs } from "./Programs.ts";
import { FIELD_SEPARATOR, fitToBox, oneLine, yadLabel, yadText } from "./yadText.ts";

/** The buttons' codes lie above those with which a program that fails to start may exit. */
const FIRST_BUTTON_CODE = 200;
const CLOSED_CODE = 252;
/** No path that a picker gives holds this, while names may hold any other character. */
const PATH_SEPARATOR = "//";
const ICONS = { info: "dialog-information", warning: "dialog-warning", error: "dialog-error" };

/** Dialogs drawn by yad. They belong to no window and stay on top instead. */
export class YadDialogs implements Dialogs {
  constructor(
    private readonly programs: Programs,
    private readonly icon: string,
  ) {}

  async message(box: MessageBox): Promise<{ button: number; checked: boolean }> {
    const outcome = await this.programs.run("yad", this.#arguments(box.title, messageArguments(box)));
    return { button: pressedButton(outcome) ?? box.cancelId ?? 0, checked: String(outcome.stdout).startsWith("TRUE") };
  }

  messageSync(box: MessageBox): number {
    const outcome = this.programs.runSync("yad", this.#arguments(box.title, messageArguments(box)));
    return pressedButton(outcome) ?? box.cancelId ?? 0;
  }

  open(...[, { pick, title, filters }]: Parameters<Dialogs["open"]>): Promise<string[]> {
    const mode = { file: [], files: ["--multiple"], folder: ["--directory"] }[pick];
    const start = this.programs.env.HOME ? [`--filename=${this.programs.env.HOME}/`] : [];
    return this.#pick("Open", title, [...mode, ...start, ...filterArguments(filters)]);
  }

  async save(...[, { title, defaultPath, filters }]: Parameters<Dialogs["save"]>): Promise<string | null> {
    const keys = enterSaves(this.programs.env);
    try {
      for (let offered = defaultPath; ; ) {
        const mode = ["--save", `--filename=${offered}`];
        const [path] = await this.#pick("Save", title, [...mode, ...filterArguments(filters)], keys.env);
        if (!path || !existsSync(path) || (await this.#mayReplace(path))) return path ?? null;
        offered = path;
      }
    } finally {
      keys.remove();
    }
  }

  /** yad would ask by itself, but also whoever cancels, and again after each "No". */
  async #mayReplace(path: string): Promise<boolean> {
    const message = "This file exists already. Replace it?";
    // GTK translates these two.
    const buttons = ["gtk-no", "gtk-yes"];
    return (await this.message({ type: "warning", title: basename(path), message, buttons })).button === 1;
  }

  async #pick(
    action: "Open" | "Save",
    title: string | undefined,
    options: string[],
    env?: NodeJS.ProcessEnv,
  ): Promise<string[]> {
    // GTK translates these two. A double click presses the one with code 0.
    const buttons = [`--button=gtk-cancel:${CLOSED_CODE}`, `--button=gtk-${action.toLowerCase()}:0`];
    const icon = this.icon ? [`--window-icon=${this.icon}`] : [];
    const picker = [
      "--file",
      ...icon,
      `--separator=${PATH_SEPARATOR}`,
      "--width=860",
      "--height=560",
      ...buttons,
      ...options,
    ];
    const outcome = await this.programs.run("yad", this.#arguments(title ?? action, picker), { env });
    if (outcome.status === CLOSED_CODE) return [];
    if (outcome.status !== 0) throw failureOf(outcome);
    return String(outcome.stdout).replace(/\n$/, "").split(PATH_SEPARATOR).filter(Boolean);
  }

  #arguments(title: string, rest: string[]): string[] {
    if (!hasDisplay(this.programs.env)) {
      throw new ShellUnavailableError(
        "display",
        `"${title}" can't be shown: there is no display (DISPLAY is not set).`,
      );
    }
    return [
      `--title=${oneLine(title)}`,
      "--center",
      "--on-top",
      "--no-markup",
      `--item-separator=${FIELD_SEPARATOR}`,
      ...rest,
    ];
  }
}

function messageArguments({ type, message, detail, buttons, defaultId = 0, checkbox }: MessageBox): string[] {
  const options = buttons.map((label, index) => `--button=${yadLabel(label)}:${FIRST_BUTTON_CODE + index}`);
  // The first button has the focus.
  options.unshift(...options.splice(defaultId, 1));
  if (checkbox) options.push("--form", "--always-print-result", `--field=${oneLine(checkbox)}:CHK`);
  const text = fitToBox(detail ? `${message}\n\n${detail}` : message);
  return [
    `--image=${ICONS[type]}`,
    `--window-icon=${ICONS[type]}`,
    // The empty line keeps the text off the buttons.
    `--text=${yadText(text)}\n`,
    "--borders=16",
    "--width=480",
    "--fixed",
    ...options,
  ];
}

function filterArguments(filters: Filter[] = []): string[] {
  return filters.map(({ name, extensions }) => {
    const patterns = extensions.map((extension) => (extension === "*" ? "*" : `*.${anyCase(extension)}`));
    return `--file-filter=${oneLine(name).replaceAll("|", " ")} | ${patterns.join(" ")}`;
  });
}

function anyCase(extension: string): string {
  return extension.replace(/[a-z]/gi, (letter) => `[${letter.toLowerCase()}${letter.toUpperCase()}]`);
}

/** Gives nothing when the box was closed. */
function pressedButton(outcome: Outcome): number | undefined {
  const { status } = outcome;
  if (status === null || status < FIRST_BUTTON_CODE || status > CLOSED_CODE) throw failureOf(outcome);
  return status === CLOSED_CODE ? undefined : status - FIRST_BUTTON_CODE;
}

function failureOf({ status, stderr }: Outcome): ShellUnavailableError {
  return new ShellUnavailableError("dialogs", `The dialog failed: yad ended with ${status ?? "a signal"}. ${stderr}`);
}
