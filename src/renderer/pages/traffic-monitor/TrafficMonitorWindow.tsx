/*
 * Lays out the debugging window: a header with a reload button and one tab for each entry in
 * `TABS`. The chosen tab is the only state held here; each panel is drawn without props and looks
 * after its own data. All panels but the routing one stay in the tree while another tab is chosen.
 */
import { ArrowClockwiseIcon } from "@phosphor-icons/react/ArrowClockwise";
import { useState } from "react";
import { Button } from "../../ui-kit/controls/Button.tsx";
import { Tabs, TabsContent, TabsList, TabsTrigger } from "../../ui-kit/navigation/Tabs.tsx";
import { ConsoleTab } from "./logs/ConsoleTab.tsx";
import { NetworkTab } from "./logs/NetworkTab.tsx";
import { ProxyTrafficTab } from "./logs/ProxyTrafficTab.tsx";
import { TrafficRoutingPanel } from "./routing/TrafficRoutingPanel.tsx";
import { ToolRunner } from "./tools/ToolRunner.tsx";

/**
 * Each value serves as React key, tab id and `data-tab`, so it must be unique. "routing" is also
 * checked by name in the panel loop: renamed only here, that panel would stay in the tree like the
 * others.
 */
const TABS = [
  { value: "proxy", label: "代理流量", Content: ProxyTrafficTab },
  { value: "routing", label: "流量分流", Content: TrafficRoutingPanel },
  { value: "console", label: "Console", Content: ConsoleTab },
  { value: "network", label: "网络请求", Content: NetworkTab },
  { value: "tools", label: "工具调用", Content: ToolRunner },
];

/** The developers' view of the store browsers' network side. Only its routing tab is translated. */
export function TrafficMonitorWindow() {
  // Has to be one of the values in `TABS`. The reload button starts the whole page over, which
  // also brings back this first tab.
  const [tab, setTab] = useState("proxy");
  return (
    <main className="surface-sheet flex h-screen flex-col text-foreground text-sm">
      <header className="flex items-start justify-between gap-4 px-6 pt-5 pb-2">
        <div>
          <h1 className="font-semibold text-xl">浏览器调试面板</h1>
          <p className="mt-0.5 text-muted-foreground">代理流量、模块日志和主进程网络请求。</p>
        </div>
        <Button variant="outline" onClick={() => location.reload()}>
          <ArrowClockwiseIcon aria-hidden size={16} />
          刷新
        </Button>
      </header>
      <Tabs variant="underline" value={tab} onValueChange={setTab} className="min-h-0 flex-1">
        <TabsList className="px-6">
          {TABS.map(({ value, label }) => (
            <TabsTrigger key={value} value={value} data-tab={value}>
              {label}
            </TabsTrigger>
          ))}
        </TabsList>
        {TABS.map(({ value, Content }) => (
          <TabsContent key={value} value={value} className="min-h-0 flex-1">
            {/* The logs go on collecting while hidden; the routing panel asks afresh each time. */}
            {(value !== "routing" || tab === value) && <Content />}
          </TabsContent>
        ))}
      </Tabs>
    </main>
  );
}
