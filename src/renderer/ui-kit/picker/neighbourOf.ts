/**
 * The item that a key moves to in a list, or undefined for any other key. Moves stop at the ends;
 * without a current item, ArrowDown starts at the first and ArrowUp at the last.
 */
export function neighbourOf<Item>(items: readonly Item[], current: Item | undefined, key: string): Item | undefined {
  const position = current === undefined ? -1 : items.indexOf(current);
  switch (key) {
    case "ArrowDown":
      return items[position + 1] ?? current;
    case "ArrowUp":
      return position < 0 ? items.at(-1) : (items[position - 1] ?? current);
    case "Home":
      return items[0];
    case "End":
      return items.at(-1);
    default:
      return undefined;
  }
}
