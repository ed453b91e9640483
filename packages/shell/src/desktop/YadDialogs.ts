import type { Dialogs, Filter, MessageBox } from "../api/dialogs.ts";
import { hasDisplay } from "../app/environment.ts";
import { ShellUnavailableError } from "../ShellUnavailableError.ts";
import type { Outcome, Programs } from "./Programs.ts";
import { FIELD_SEPARATOR, oneLine, yadLabel, yadText } from "./yadText.ts";

/** The buttons' codes lie above those with which a program that fails to start may exit. */
const FIRST_BUTTON_CODE = 200;
const CLOSED_CODE = 252;
const ICONS = { info: "dialog-information", warning: "dialog-warning", error: "dialog-error" };
/** A longer text, such as a stack, would push the buttons off the screen. */
const MOST_LINES = 24;
const MOST_CHARACTERS = 1_500;

/** The pickers' own words. yad's would depend on which locales the system has generated. */
const WORDS = {
  en: { open: "Open", save: "Save", cancel: "Cancel", replace: "A file with this name already exists. Replace it?" },
  zh: { open: "打开", save: "保存", cancel: "取消", replace: "已存在同名文件。要替换它吗？" },
};

/** Dialogs drawn by yad. They belong to no window and stay on top instead. */
export class YadDialogs implements Dialogs {
  readonly #words: typeof WORDS.en;

  constructor(
    private readonly programs: Programs,
    locale: string,
  ) {
    this.#words = locale.startsWith("zh") ? WORDS.zh : WORDS.en;
  }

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
    return this.#pick(this.#words.open, title, [...mode, ...start, ...filterArguments(filters)]);
  }

  async save(...[, { title, defaultPath, filters }]: Parameters<Dialogs["save"]>): Promise<string | null> {
    const mode = ["--save", `--confirm-overwrite=${this.#words.replace}`, `--filename=${defaultPath}`];
    const [path] = await this.#pick(this.#words.save, title, [...mode, ...filterArguments(filters)]);
    return path ?? null;
  }

  async #pick(action: string, title: string | undefined, options: string[]): Promise<string[]> {
    // yad presses the button with code 0 on Enter or a double click, and asks before overwriting only for that one.
    const buttons = [`--button=${this.#words.cancel}:${CLOSED_CODE}`, `--button=${action}:0`];
    const picker = ["--file", "--separator=\n", "--width=860", "--height=560", ...buttons, ...options];
    const outcome = await this.programs.run("yad", this.#arguments(title ?? action, picker));
    if (outcome.status === CLOSED_CODE) return [];
    if (outcome.status !== 0) throw failureOf(outcome);
    return String(outcome.stdout)
      .split("\n")
      .filter((line) => line.startsWith("/"));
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
  const text = shorten(detail ? `${message}\n\n${detail}` : message);
  return [
    `--image=${ICONS[type]}`,
    `--window-icon=${ICONS[type]}`,
    `--text=${yadText(text)}`,
    "--borders=16",
    "--width=480",
    "--fixed",
    ...options,
  ];
}

function shorten(text: string): string {
  const kept = [...text.split("\n", MOST_LINES).join("\n")].slice(0, MOST_CHARACTERS).join("");
  return kept === text ? text : `${kept}…`;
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
