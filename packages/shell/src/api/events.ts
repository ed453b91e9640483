export interface Events<M extends { [event: string]: unknown[] }> {
  on<K extends keyof M>(event: K, listener: (...args: M[K]) => void): void;
  off<K extends keyof M>(event: K, listener: (...args: M[K]) => void): void;
}

export interface Preventable {
  preventDefault(): void;
}
