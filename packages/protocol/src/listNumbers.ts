/** What a Markdown list shows: its numbers as they were written, unless all are the same, which asks for counting. */
export function listNumbers(written: number[]): number[] {
  const [first = 1] = written;
  return written.every((number) => number === first) ? written.map((number, index) => number + index) : written;
}
