/** SQLite refuses patterns of more than 50,000 bytes. */
const MOST_CHARACTERS = 1_000;

/** A GLOB pattern that finds the keyword in any case. SQLite's own `lower` and LIKE know only the letters A to Z. */
export function globContaining(keyword = ""): string {
  const pieces = [...keyword].slice(0, MOST_CHARACTERS).map((character) => {
    const cases = new Set([character, character.toLowerCase(), character.toUpperCase()]);
    const letters = [...cases].filter((text) => [...text].length === 1);
    return letters.length > 1 || "*?[".includes(character) ? `[${letters.join("")}]` : character;
  });
  return `*${pieces.join("")}*`;
}
