/** With a parameter given twice, two readers of one address could each see another value. */
export function hasOneValue(url: URL, parameter: string): boolean {
  const values = url.searchParams.getAll(parameter);
  return values.length === 1 && values[0]?.trim() !== "";
}
