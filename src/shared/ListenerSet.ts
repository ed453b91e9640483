/** Listeners, called in the order they came. One that throws stops neither the others nor the sender. */
export class ListenerSet<Arguments extends unknown[] = []> {
  private readonly registrations = new Set<{ listener: (...args: Arguments) => void }>();

  constructor(private readonly onListenerError?: (error: unknown) => void) {}

  get size(): number {
    return this.registrations.size;
  }

  /** Returns the function that removes exactly this registration. */
  add(listener: (...args: Arguments) => void): () => void {
    const registration = { listener };
    this.registrations.add(registration);
    return () => void this.registrations.delete(registration);
  }

  /** A listener added meanwhile waits for the next call; one removed meanwhile isn't called. */
  emit(...args: Arguments): void {
    for (const registration of [...this.registrations]) {
      try {
        if (this.registrations.has(registration)) registration.listener(...args);
      } catch (error) {
        this.onListenerError?.(error);
      }
    }
  }

  clear(): void {
    this.registrations.clear();
  }
}
