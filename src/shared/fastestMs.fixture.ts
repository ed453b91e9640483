/** For measurements: the best of several rounds is the one that the machine's other work disturbed least. */
export async function fastestMs(work: () => Promise<unknown>, rounds = 5): Promise<number> {
  let fastest = Number.POSITIVE_INFINITY;
  for (let round = 0; round < rounds; round++) {
    const start = performance.now();
    await work();
    fastest = Math.min(fastest, performance.now() - start);
  }
  return fastest;
}
