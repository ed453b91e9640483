/** Local time, as in "09:05:30". */
export function formatLogTime(time: number): string {
  return new Date(time).toTimeString().slice(0, 8);
}
