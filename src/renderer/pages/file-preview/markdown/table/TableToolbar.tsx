import { CopyIcon } from "@phosphor-icons/react/Copy";
import { DownloadSimpleIcon } from "@phosphor-icons/react/DownloadSimple";
import type { ReactNode } from "react";
import { tableDataToCSV, tableDataToMarkdown, tableDataToTSV } from "streamdown";
import { useTranslation } from "../../../../i18n/useTranslation.ts";
import { copyTextToClipboard } from "../../../../shell/copyTextToClipboard.ts";
import { IconButton } from "../../../../ui-kit/controls/IconButton.tsx";
import { toast } from "../../../../ui-kit/feedback/toast.ts";
import { Dropdown } from "../../../../ui-kit/overlays/Dropdown.tsx";
import { plainTextOf } from "../markdownTree.ts";
import type { TableLayout } from "./tableLayout.ts";

const FORMATS = {
  md: { label: "Markdown", convert: tableDataToMarkdown },
  csv: { label: "CSV", convert: tableDataToCSV },
  tsv: { label: "TSV", convert: tableDataToTSV },
};
type Format = keyof typeof FORMATS;

/** Without it, spreadsheet programs take Chinese text for another encoding. */
const BYTE_ORDER_MARK = "\uFEFF";

export function TableToolbar({ layout }: { layout: TableLayout }) {
  const { t } = useTranslation("common");

  function textAs(format: Format): string {
    const [headers = [], ...rows] = layout.rows.map((cells) => cells.map(({ element }) => plainTextOf(element)));
    return FORMATS[format].convert({ headers, rows });
  }

  function copy(format: Format) {
    copyTextToClipboard(textAs(format)).catch(() => toast.error(t("copyFailedPleaseTryAgain")));
  }

  function download(format: Format) {
    const [mark, type] = format === "csv" ? [BYTE_ORDER_MARK, "text/csv"] : ["", "text/markdown"];
    const href = URL.createObjectURL(new Blob([mark, textAs(format)], { type }));
    Object.assign(document.createElement("a"), { href, download: `table.${format}` }).click();
    URL.revokeObjectURL(href);
  }

  return (
    <div className="mb-1 flex justify-end gap-1">
      <FormatMenu label={t("copyTable")} formats={["md", "csv", "tsv"]} onChoose={copy}>
        <CopyIcon aria-hidden size={16} />
      </FormatMenu>
      <FormatMenu label={t("downloadTable")} formats={["md", "csv"]} onChoose={download}>
        <DownloadSimpleIcon aria-hidden size={16} />
      </FormatMenu>
    </div>
  );
}

interface FormatMenuProps {
  label: string;
  formats: Format[];
  onChoose(format: Format): void;
  children: ReactNode;
}

function FormatMenu({ label, formats, onChoose, children }: FormatMenuProps) {
  return (
    <Dropdown.Root>
      <Dropdown.Trigger render={<IconButton label={label}>{children}</IconButton>} />
      <Dropdown.Popup placement="bottomRight">
        {formats.map((format) => (
          <Dropdown.Item key={format} onClick={() => onChoose(format)}>
            {FORMATS[format].label}
          </Dropdown.Item>
        ))}
      </Dropdown.Popup>
    </Dropdown.Root>
  );
}
