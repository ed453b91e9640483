import { resolve, sep } from "node:path";

/** The plugin folders that running browsers have loaded. */
export class PluginPathLeases {
  private readonly leases = new Set<string[]>();

  /** Gives the release, which may be called more than once. */
  acquire(paths: readonly string[]): () => void {
    const lease = paths.map((path) => resolve(path));
    this.leases.add(lease);
    return () => void this.leases.delete(lease);
  }

  /** Also for a folder around a leased one: an entry without a digest lies around those that have one. */
  isInUse(path: string): boolean {
    return [...this.leases].flat().some((leased) => (leased + sep).startsWith(resolve(path) + sep));
  }
}
