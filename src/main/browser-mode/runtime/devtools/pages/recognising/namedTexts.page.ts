/** What snapshot and text put between the page's own words, and what a model does that names several. */
const GAPS = /@?\[\d+|[\]·|\n\t]|, | \/ |___/;

/** The texts by which the agent tells what it means. One that only counts the rows, as "Bullet point 2", tells none apart. */
export function namesIn(beside: string, place?: number): RegExp[] {
  // Of "3 Mia Wong", only the number counts the rows.
  const count = RegExp(`^\\s*${place}\\W?\\s`);
  // Pages write one text in several pieces, or in capitals. The snapshot marks raised cents and what is struck out.
  const names = beside.split(GAPS).map((name) => name.replace(count, "").replace(/[\s^]|~~/g, ""));
  return names.flatMap((name) => {
    if (!name || Number(name.replace(/\D/g, "")) === place) return [];
    const letters = Array.from(name, (letter) =>
      /[\p{L}\p{N}]/u.test(letter) ? letter : `\\u{${letter.codePointAt(0)?.toString(16)}}`,
    );
    // Order 17 isn't order 170.
    const [start, end] = [/^\d/.test(name) ? "(?<!\\d)" : "", /\d$/.test(name) ? "(?!\\d)" : ""];
    return new RegExp(start + letters.join("\\s*") + end, "iu");
  });
}

/** Whether all of them are in that text. Without a name, none is. */
export const says = (text: string, names: RegExp[]) => names.length > 0 && names.every((name) => name.test(text));
