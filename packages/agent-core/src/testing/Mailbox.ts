const PATIENCE_MS = 30_000;

/** Everything that has arrived, and a way to wait for what hasn't yet. */
export class Mailbox<Message> {
  readonly all: Message[] = [];
  readonly #watchers = new Set<(message: Message) => void>();

  add(message: Message): void {
    this.all.push(message);
    for (const watcher of [...this.#watchers]) watcher(message);
  }

  /** The first value that `pick` finds in a message from position `from` on. */
  find<Found>(pick: (message: Message) => Found | false | undefined, from = 0): Promise<Found> {
    for (const message of this.all.slice(from)) {
      const found = pick(message);
      if (found) return Promise.resolve(found);
    }
    return new Promise((resolve, reject) => {
      const silence = new Error(`No message came for ${pick}`);
      const timer = setTimeout(() => reject(silence), PATIENCE_MS);
      const watcher = (message: Message) => {
        const found = pick(message);
        if (!found) return;
        clearTimeout(timer);
        this.#watchers.delete(watcher);
        resolve(found);
      };
      this.#watchers.add(watcher);
    });
  }

  next<Found>(pick: (message: Message) => Found | false | undefined): Promise<Found> {
    return this.find(pick, this.all.length);
  }
}
