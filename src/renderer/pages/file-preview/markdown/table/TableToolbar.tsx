/*
 * Draws the copy and download buttons above a table in a Markdown preview, each of which opens a
 * menu of formats. The chosen format comes back through `onChoose` to `copy` or `download`, and
 * the layout is turned into text at that moment, so drawing the toolbar converts nothing. Both
 * ways share the same text; a download adds what a file needs: a type, a name and, for CSV, a mark
 * in front.
 */
import { CopyIcon } from "@phosphor-icons/react/Copy";
import { DownloadSimpleIcon } from "@phosphor-icons/react/DownloadSimple";
import type { ReactNode } from "react";
import { useTranslation } from "../../../../i18n/useTranslation.ts";
import { copyTextToClipboard } from "../../../../shell/copyTextToClipboard.ts";
import { IconButton } from "../../../../ui-kit/controls/IconButton.tsx";
import { toast } from "../../../../ui-kit/feedback/toast.ts";
import { Dropdown } from "../../../../ui-kit/overlays/Dropdown.tsx";
import { useFilePreviewTexts } from "../../useFilePreviewTexts.ts";
import type { TableLayout } from "./tableLayout.ts";
import { TABLE_FORMATS, type TableFormat, tableText, textsByColumn } from "./tableText.ts";

/** Without it, spreadsheet programs take Chinese text for another encoding. */
const BYTE_ORDER_MARK = "\uFEFF";

export function TableToolbar({ layout }: { layout: TableLayout }) {
  const { t } = useTranslation("common");
  const texts = useFilePreviewTexts();

  const textAs = (format: TableFormat) => tableText(format, textsByColumn(layout));

  function copy(format: TableFormat) {
    // Nothing waits for the copying, so a refusal must be caught here or it would end as an
    // unhandled rejection.
    copyTextToClipboard(textAs(format)).catch(() => toast.error(t("copyFailedPleaseTryAgain")));
  }

  function download(format: TableFormat) {
    const [mark, type] = format === "csv" ? [BYTE_ORDER_MARK, "text/csv"] : ["", "text/markdown"];
    // A `Blob` writes its strings as UTF-8, one after the other, so for CSV the mark becomes the
    // file's first three bytes.
    const href = URL.createObjectURL(new Blob([mark, textAs(format)], { type }));
    Object.assign(document.createElement("a"), { href, download: `table.${format}` }).click();
    // Until it is revoked, the URL would hold the blob in memory for as long as the page lives.
    URL.revokeObjectURL(href);
    toast.info(texts("goesToDownloads"));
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
  formats: TableFormat[];
  onChoose(format: TableFormat): void;
  children: ReactNode;
}

function FormatMenu({ label, formats, onChoose, children }: FormatMenuProps) {
  return (
    <Dropdown.Root>
      <Dropdown.Trigger render={<IconButton label={label}>{children}</IconButton>} />
      <Dropdown.Popup placement="bottomRight">
        {formats.map((format) => (
          <Dropdown.Item key={format} onClick={() => onChoose(format)}>
            {TABLE_FORMATS[format].label}
          </Dropdown.Item>
        ))}
      </Dropdown.Popup>
    </Dropdown.Root>
  );
}
