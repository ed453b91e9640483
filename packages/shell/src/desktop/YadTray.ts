import type { ChildProcessWithoutNullStreams } from "node:child_process";
import { renameSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { setTimeout } from "node:timers/promises";
import type { ShellImage } from "../api/images.ts";
import type { MenuItem, Tray, TrayEvents, Trays } from "../api/trays.ts";
import type { Rect } from "../api/windows.ts";
import { makeRuntimeFolder } from "../app/systemPaths.ts";
import { Emitter } from "../Emitter.ts";
import { ShellUnavailableError } from "../ShellUnavailableError.ts";
import type { Programs } from "./Programs.ts";
import { FIELD_SEPARATOR, ITEM_SEPARATOR, oneLine, yadLabel, yadText } from "./yadText.ts";

const START_TIMEOUT_MS = 5_000;
const DOCKING_TIMEOUT_MS = 1_000;
const POLL_MS = 50;
const QUERY_TIMEOUT_MS = 2_000;
/** A menu is as wide as its longest label, even beyond the screen. Two letters take as much as a Chinese character. */
const LONGEST_LABEL = /^(?:[\u2e80-\u{10ffff}]|[^\u2e80-\u{10ffff}]{1,2}){0,36}/u;

export function yadTrays(programs: Programs, log: (message: string) => void): Trays {
  return {
    async create(image) {
      if (!programs.env.DISPLAY) return null;
      try {
        programs.require("yad");
        programs.require("xdotool");
      } catch (error) {
        log(`There is no tray icon. ${error}`);
        return null;
      }
      const tray = new YadTray(programs, image);
      if (await tray.waitUntilDocked()) return tray;
      tray.destroy();
      return null;
    },
  };
}

/**
 * A tray icon drawn by yad. Each of its menu items is a label and a command, and labels may be other people's
 * message titles: so the separators are control characters, and a command only ever echoes a number.
 */
class YadTray extends Emitter<TrayEvents> implements Tray {
  readonly #folder: string;
  readonly #yad: ChildProcessWithoutNullStreams;
  readonly #removeFolder = () => rmSync(this.#folder, { recursive: true, force: true });
  #clicks = new Map<string, MenuItem>();
  #lastItemId = 0;
  #windowId = "";
  #isDestroyed = false;

  constructor(
    private readonly programs: Programs,
    image: ShellImage,
  ) {
    super();
    this.#folder = makeRuntimeFolder(programs.env);
    process.on("exit", this.#removeFolder);
    const separators = [`--separator=${ITEM_SEPARATOR}`, `--item-separator=${FIELD_SEPARATOR}`];
    // yad opens its menu only on a right click, so a left click makes one.
    const looks = [`--image=${this.#writeIcon(image)}`, "--no-markup", "--no-middle", "--command=xdotool click 3"];
    this.#yad = programs.start("yad", ["--notification", "--listen", ...separators, ...looks]);
    this.#yad.on("error", () => this.destroy()).on("exit", () => this.destroy());
    this.#yad.stderr.resume();
    createInterface({ input: this.#yad.stdout }).on("line", (id) => {
      const item = this.#clicks.get(id);
      if (typeof item === "object") item.click?.();
    });
  }

  /** Without a tray, yad runs on unseen. The short wait starts only once it is up, which takes longer on a busy machine. */
  async waitUntilDocked(): Promise<boolean> {
    if (await this.#waitForWindow([], START_TIMEOUT_MS)) {
      this.#windowId = await this.#waitForWindow(["--onlyvisible"], DOCKING_TIMEOUT_MS);
    }
    return this.#windowId !== "";
  }

  setImage(image: ShellImage): void {
    if (!this.#isDestroyed) this.#tell(`icon:${this.#writeIcon(image)}`);
  }

  setToolTip(text: string): void {
    this.#tell(`tooltip:${text.split("\n").map(oneLine).map(yadText).join("\\n")}`);
  }

  setMenu(items: MenuItem[]): void {
    // Ids are never used twice, so a late click on the old menu can't run another item of the new one.
    this.#clicks = new Map(items.map((item) => [String(++this.#lastItemId), item]));
    this.#tell(`menu:${[...this.#clicks].map(([id, item]) => menuEntry(id, item)).join(ITEM_SEPARATOR)}`);
  }

  popUpMenu(): void {
    throw new ShellUnavailableError("popUpMenu", "Here a tray icon opens its menu by itself: use setMenu.");
  }

  bounds(): Rect {
    const { stdout } = this.programs.runSync(
      "xdotool",
      ["getwindowgeometry", "--shell", this.#windowId],
      QUERY_TIMEOUT_MS,
    );
    const read = (name: string) => Number(new RegExp(`^${name}=(.*)$`, "m").exec(String(stdout))?.[1] ?? 0);
    return { x: read("X"), y: read("Y"), width: read("WIDTH"), height: read("HEIGHT") };
  }

  isDestroyed(): boolean {
    return this.#isDestroyed;
  }

  destroy(): void {
    if (this.#isDestroyed) return;
    this.#isDestroyed = true;
    if (this.#yad.pid) this.#yad.kill("SIGKILL");
    process.off("exit", this.#removeFolder);
    this.#removeFolder();
  }

  #tell(command: string): void {
    if (!this.#isDestroyed) this.#yad.stdin.write(`${command}\n`);
  }

  #writeIcon(image: ShellImage): string {
    const path = join(this.#folder, "icon.png");
    writeFileSync(`${path}.new`, image.toPng());
    renameSync(`${path}.new`, path);
    return path;
  }

  async #waitForWindow(conditions: string[], timeoutMs: number): Promise<string> {
    const search = ["search", ...conditions, "--limit", "1", "--pid", String(this.#yad.pid)];
    for (let waited = 0; waited <= timeoutMs && !this.#isDestroyed; waited += POLL_MS) {
      const { status, stdout } = await this.programs.run("xdotool", search, { timeoutMs: QUERY_TIMEOUT_MS });
      if (status === 0) return String(stdout).trim();
      await setTimeout(POLL_MS);
    }
    return "";
  }
}

/** yad draws an empty entry as a line. It can't grey an item out, so a disabled one just has no command. */
function menuEntry(id: string, item: MenuItem): string {
  if (item === "separator") return "";
  const text = oneLine(item.label);
  const [shown = ""] = LONGEST_LABEL.exec(text) ?? [];
  const label = yadLabel(shown === text ? text : `${shown}…`) || " ";
  return item.enabled === false ? label : `${label}${FIELD_SEPARATOR}echo ${id}`;
}
