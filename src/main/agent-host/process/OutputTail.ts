const MAX_LINES = 100;
const MAX_CHARACTERS = 64 * 1024;
const MAX_LINE_LENGTH = 4000;

/** The last lines that a process wrote to one of its streams. */
export class OutputTail {
  private lines: string[] = [];
  private characters = 0;
  private pending = "";

  append(chunk: string): void {
    const pieces = (this.pending + chunk).split(/\r?\n/).map(shorten);
    this.pending = pieces.pop() ?? "";
    for (const line of pieces) {
      this.lines.push(line);
      this.characters += line.length + 1;
      while (this.lines.length > MAX_LINES || this.characters > MAX_CHARACTERS) {
        this.characters -= (this.lines.shift() ?? "").length + 1;
      }
    }
  }

  /** Oldest first, with the unfinished line at the end. */
  snapshot(): string[] {
    return this.pending ? [...this.lines, this.pending] : [...this.lines];
  }

  clear(): void {
    this.lines = [];
    this.characters = 0;
    this.pending = "";
  }
}

function shorten(line: string): string {
  return line.length > MAX_LINE_LENGTH ? `${line.slice(0, MAX_LINE_LENGTH)}…` : line;
}
