const VERSION = /^(\d+)\.(\d+)\.(\d+)(?:-([0-9A-Za-z.-]+))?(?:\+[0-9A-Za-z.-]+)?$/;

/** Also what makes a version safe as the name of a folder. */
export function isVersion(text: string): boolean {
  return VERSION.test(text);
}

/** Whether `candidate` is a later release than `current`. A pre-release comes before its release. */
export function isNewerVersion(candidate: string, current: string): boolean {
  const [, ...a] = VERSION.exec(candidate) ?? [];
  const [, ...b] = VERSION.exec(current) ?? [];
  for (const index of [0, 1, 2]) {
    const difference = Number(a[index]) - Number(b[index]);
    if (difference !== 0) return difference > 0;
  }
  const [preA = "", preB = ""] = [a[3], b[3]];
  if (!preA || !preB) return !preA && Boolean(preB);
  return preA.localeCompare(preB, "en", { numeric: true }) > 0;
}
