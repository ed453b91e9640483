/*
 * Draws what a browser tool found: a page, its interactive elements, the open tabs or the
 * downloads. The views take loose records and check each field as they read it, putting a fixed
 * label where a name is missing or empty. Both the snapshot and the tab list get the host through
 * pageOf, and a snapshot starts with the same PageCard that is used for a page alone.
 */
import { FileIcon } from "@phosphor-icons/react/File";
import { GlobeIcon } from "@phosphor-icons/react/Globe";
import { asList, asRecord, type LooseRecord } from "#shared/looseRecords.ts";
import { parseUrl } from "#shared/parseUrl.ts";
import { Badge } from "../../../ui-kit/display/Badge.tsx";
import { ResultListItem } from "../parts/ResultListItem.tsx";
import { Rows } from "../parts/Rows.tsx";
import { Caption, EmptyNote } from "../parts/texts.tsx";
import { asText } from "../resultValues.ts";

/**
 * Roles without an entry here are shown under their own name, so the map need not be complete.
 */
const browserRoleLabels = new Map([
  ["button", "按钮"],
  ["checkbox", "复选框"],
  ["combobox", "组合框"],
  ["link", "链接"],
  ["menuitem", "菜单项"],
  ["option", "选项"],
  ["radio", "单选框"],
  ["slider", "滑块"],
  ["tab", "标签页"],
  ["textbox", "输入框"],
]);

/**
 * title goes before pageTitle. Host is undefined when url is missing or parseUrl returns nothing
 * for it, and callers must allow for both fields being absent.
 */
export function pageOf({ title, pageTitle, url }: LooseRecord): { title?: string; host?: string } {
  return { title: asText(title) ?? asText(pageTitle), host: parseUrl(asText(url) ?? "")?.host };
}

export function PageCard({ title, host }: { title: string; host?: string }) {
  return (
    <div className="rounded-md bg-gray-50 p-3">
      <ResultListItem icon={<GlobeIcon size={16} />} title={title} description={host} />
    </div>
  );
}

export function PageSnapshotView({ snapshot }: { snapshot: LooseRecord }) {
  const { title, host } = pageOf(snapshot);
  const elements = asList(snapshot.elements).map((it) => asRecord(it));
  // An index may be a number or a string: 3 reads "#3", and anything else reads as a dash. A role
  // of "link" is shown as "链接", while "heading", which has no label, stays "heading".
  return (
    <>
      <PageCard title={title || "当前页面"} host={host} />
      {elements.length === 0 && <EmptyNote>未发现可交互元素</EmptyNote>}
      <Rows items={elements} label="可交互元素">
        {({ index, name, role }) => (
          <div className="flex items-baseline gap-3">
            <span className="min-w-8 shrink-0 font-mono text-muted-foreground text-xs">
              {typeof index === "number" || typeof index === "string" ? `#${index}` : "—"}
            </span>
            <span className="min-w-0 flex-1">{asText(name) || "未命名元素"}</span>
            <Caption>{browserRoleLabels.get(asText(role) ?? "") ?? asText(role)}</Caption>
          </div>
        )}
      </Rows>
    </>
  );
}

/**
 * The title is read straight from the tab, so a pageTitle is not considered here; pageOf supplies
 * just the host. The badge for the current tab needs active to be exactly true.
 */
export function BrowserTabsView({ tabs }: { tabs: LooseRecord[] }) {
  if (tabs.length === 0) return <EmptyNote>暂无打开的标签页</EmptyNote>;
  return (
    <Rows items={tabs}>
      {(tab) => (
        <ResultListItem
          icon={<GlobeIcon size={16} />}
          title={asText(tab.title) || "未命名标签页"}
          description={pageOf(tab).host}
        >
          {tab.active === true && <Badge variant="info">当前标签</Badge>}
        </ResultListItem>
      )}
    </Rows>
  );
}

/**
 * The state is shown in the words of the data, without translation, and an absent or empty one
 * gets no badge.
 */
export function BrowserDownloadsView({ downloads }: { downloads: LooseRecord[] }) {
  if (downloads.length === 0) return <EmptyNote>暂无下载项</EmptyNote>;
  return (
    <Rows items={downloads}>
      {({ suggestedFilename, state }) => (
        <ResultListItem icon={<FileIcon size={16} />} title={asText(suggestedFilename) || "未命名文件"}>
          {asText(state) && <Badge>{asText(state)}</Badge>}
        </ResultListItem>
      )}
    </Rows>
  );
}
