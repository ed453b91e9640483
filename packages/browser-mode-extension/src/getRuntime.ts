import { EXTENSION_RUNTIME_KEY, type ExtensionRuntime } from "@korvane/protocol";
import { chrome } from "./chrome.ts";

const WAIT_MS = 20_000;

/** The application says which browser this is a moment after it has started it. */
export async function getRuntime(): Promise<ExtensionRuntime> {
  const { session } = chrome.storage;
  const { promise, resolve, reject } = Promise.withResolvers<ExtensionRuntime>();
  const look = async () => {
    const runtime = (await session.get<ExtensionRuntime>(EXTENSION_RUNTIME_KEY))[EXTENSION_RUNTIME_KEY];
    if (runtime) resolve(runtime);
  };
  const timer = setTimeout(() => reject(new Error("The application hasn't said which browser this is")), WAIT_MS);
  session.onChanged.addListener(look);
  look().catch(reject);
  return promise.finally(() => {
    clearTimeout(timer);
    session.onChanged.removeListener(look);
  });
}
