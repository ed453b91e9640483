import { type ComponentType, useEffect, useState } from "react";
import { type WorkspacePageLoaders, workspacePageLoaders } from "../registry/registerWorkspacePages.ts";

interface RegisteredPageProps {
  /** Stays the same for the life of the element. */
  kind: keyof WorkspacePageLoaders;
  pageProps?: object;
}

type Loader = () => Promise<ComponentType<object>>;
type Arrival = { Page: ComponentType<object> } | { error: unknown };

const arrived = new WeakMap<Loader, Arrival>();

/**
 * Shows nothing until the page's code has come. This is not `lazy`, which would remember a failure through every
 * Retry, and hold a page that has come back for 300 ms.
 */
export function RegisteredPage({ kind, pageProps }: RegisteredPageProps) {
  const load = workspacePageLoaders[kind] as Loader;
  const [arrival, setArrival] = useState(arrived.get(load));
  useEffect(() => {
    if (arrival) return;
    load().then(
      (Page) => setArrival(arrived.set(load, { Page }).get(load)),
      (error) => setArrival({ error }),
    );
  }, [load, arrival]);

  if (arrival && "error" in arrival) throw arrival.error;
  return arrival && <arrival.Page {...pageProps} />;
}
