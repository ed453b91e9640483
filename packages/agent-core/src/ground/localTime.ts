/** What the user's clock shows then, such as "2025-06-30 14:05:33". */
export function localTimeOf(time: number): string {
  const shifted = new Date(time - new Date(time).getTimezoneOffset() * 60_000);
  return shifted.toISOString().slice(0, 19).replace("T", " ");
}

export const localDayOf = (time: number): string => localTimeOf(time).slice(0, 10);
