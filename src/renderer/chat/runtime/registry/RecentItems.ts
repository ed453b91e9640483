/** The last so many items, in a ring: adding one costs the same however many there are. */
export class RecentItems<Item> {
  private readonly ring: Item[] = [];
  private next = 0;

  constructor(private readonly limit: number) {}

  /** Returns the item that had to make room. */
  add(item: Item): Item | undefined {
    const oldest = this.ring[this.next];
    this.ring[this.next] = item;
    this.next = (this.next + 1) % this.limit;
    return oldest;
  }

  oldestFirst(): Item[] {
    return [...this.ring.slice(this.next), ...this.ring.slice(0, this.next)];
  }
}
