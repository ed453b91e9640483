import { createContext } from "react";

/** Opens a file that a text names by its path. Where nobody gives this, such a link asks like any other. */
export const LinkedFileOpener = createContext<((path: string) => void) | undefined>(undefined);

/** The paths that a relative one may be the end of, newest last. */
export const NamedFiles = createContext<readonly string[]>([]);

/** The user's folder in which the agent works. Any other relative path begins there. */
export const ProjectFolder = createContext<string | undefined>(undefined);
