import { afterAll } from "vitest";

const FETCH_CONNECTIONS = Symbol.for("undici.globalDispatcher.1");

/** What `fetch` keeps open would live on in the next file of this process, and set timers on the clock that it stops. */
afterAll(async () => {
  const connections = Reflect.get(globalThis, FETCH_CONNECTIONS);
  if (!connections) return;
  Reflect.set(globalThis, FETCH_CONNECTIONS, new connections.constructor());
  await connections.destroy();
});
