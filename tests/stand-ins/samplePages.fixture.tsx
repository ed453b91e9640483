import { range } from "es-toolkit";
import { openWorkspaceTarget } from "../../src/renderer/workbench/open/openWorkspaceTarget.ts";
import { workspacePageLoaders } from "../../src/renderer/workbench/registry/registerWorkspacePages.ts";

const samplePages = {
  /** The page embeds the address, if it is given one. */
  open: (name: string, url = name) => void openWorkspaceTarget({ kind: "erp", params: { name, url } }),
  /** The page of this name throws. */
  broken: "",
  /** The names of the pages that were drawn, once for each time. */
  drawn: [] as string[],
};

declare global {
  interface Window {
    samplePages: typeof samplePages;
  }
}

/** Gives the real workbench a page that holds state, has some weight, and fails on demand. */
export function addStandIns(): void {
  window.samplePages = samplePages;
  workspacePageLoaders.erp = async () => SamplePage;
}

function SamplePage({ name, url }: { name: string; url: string }) {
  samplePages.drawn.push(name);
  if (name === samplePages.broken) throw new Error(`${name} is broken`);
  return (
    <div className="h-full overflow-y-auto">
      <h1>The page {name}</h1>
      <input aria-label={name} />
      {url !== name && <iframe title={name} src={url} />}
      <table className="w-full">
        <tbody>
          {range(50).map((row) => (
            <tr key={row}>
              {range(6).map((column) => (
                <td key={column}>{(row * 1234.5 + column).toFixed(2)}</td>
              ))}
            </tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}
