/** An error that happened in another process or launch, with its own stack instead of ours. */
export function rebuildError({ name, message, stack }: { name?: string; message: string; stack?: string }): Error {
  return Object.assign(new Error(message), name ? { name } : {}, stack ? { stack } : {});
}
