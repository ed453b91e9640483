/** Whether the words of a search stand in these texts, in any letter case. */
export function matchesText(searchText: string, ...texts: (string | null)[]): boolean {
  return texts.join(" ").toLocaleLowerCase().includes(searchText.trim().toLocaleLowerCase());
}
