import type { BrowserStoreEntry } from "#shared/browser-mode/BrowserStoreEntry.ts";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Table, TableBody, TableHead, TableHeader, TableRow } from "../../../ui-kit/display/Table.tsx";
import { type RuntimesView, statusOf } from "../runtimes/RuntimesView.ts";
import { StoreEnvironmentRow } from "./StoreEnvironmentRow.tsx";

interface StoreTableProps {
  stores: readonly BrowserStoreEntry[];
  view: RuntimesView;
  companyName: string | undefined;
}

export function StoreTable({ stores, view, companyName }: StoreTableProps) {
  const { t } = useTranslation("browser");
  return (
    <Table className="min-w-155 table-fixed border-border border-y">
      <TableHeader>
        <TableRow>
          <TableHead className="w-1/4 pl-6">{t("storeName")}</TableHead>
          <TableHead>{t("accountDetails")}</TableHead>
          <TableHead>{t("deviceDetails")}</TableHead>
          <TableHead className="w-60 pr-6">{t("actions")}</TableHead>
        </TableRow>
      </TableHeader>
      <TableBody>
        {stores.map((store) => (
          <StoreEnvironmentRow
            key={store.storeId}
            store={store}
            status={statusOf(view, store.storeId)}
            companyName={companyName}
          />
        ))}
      </TableBody>
    </Table>
  );
}
