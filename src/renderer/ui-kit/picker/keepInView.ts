/** A ref for the highlighted row of a list: scrolls that list, and nothing around it, until the row shows. */
export function keepInView(row: HTMLElement | null): void {
  const list = row?.parentElement;
  if (!row || !list) return;
  // A popup gets its final height only once it is positioned.
  requestAnimationFrame(() => {
    const lowestTop = row.offsetTop + row.offsetHeight - list.clientHeight;
    list.scrollTop = Math.min(row.offsetTop, Math.max(list.scrollTop, lowestTop));
  });
}
