/*
 * Stacks the export block above the import block in one column.
 */
import { ExportBlock } from "./ExportBlock.tsx";
import { ImportBlock } from "./ImportBlock.tsx";

export function DataTransferSection() {
  return (
    <div className="flex flex-col gap-5">
      <ExportBlock />
      <ImportBlock />
    </div>
  );
}
