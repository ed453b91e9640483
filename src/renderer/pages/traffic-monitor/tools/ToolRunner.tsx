import { BROWSER_TOOLS, type BrowserToolName, DIRECT_RUNTIME_KEY, targetFromStoreId } from "@korvane/protocol";
import { useState } from "react";
import { errorMessage } from "#shared/errorMessage.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { Textarea } from "../../../ui-kit/controls/Textarea.tsx";
import { Select } from "../../../ui-kit/select/Select.tsx";
import { JsonTree } from "../JsonTree.tsx";
import { browserToolSampleArgs } from "./browserToolSampleArgs.ts";
import { useRunningStoreIds } from "./useRunningStoreIds.ts";

const TOOL_OPTIONS = Object.values(BROWSER_TOOLS).map((name) => ({ value: name, label: name }));

/** Sends one tool call to a browser, as the agent would. */
export function ToolRunner() {
  const storeIds = useRunningStoreIds();
  const [chosenKey, setChosenKey] = useState<string | null>(null);
  const [tool, setTool] = useState<BrowserToolName>(BROWSER_TOOLS.SNAPSHOT);
  const [argumentText, setArgumentText] = useState("{}");
  const [answer, setAnswer] = useState<{ result: unknown }>();
  const [failure, setFailure] = useState("");
  const targetKey = storeIds.find((storeId) => storeId === chosenKey) ?? DIRECT_RUNTIME_KEY;
  const targetOptions = [
    { value: DIRECT_RUNTIME_KEY, label: "direct" },
    ...storeIds.map((storeId) => ({ value: storeId, label: `store/${storeId}` })),
  ];

  function chooseTool(name: BrowserToolName) {
    setTool(name);
    setArgumentText(JSON.stringify(browserToolSampleArgs[name], null, 2));
  }

  async function run() {
    setFailure("");
    try {
      const args = JSON.parse(argumentText || "{}");
      setAnswer({ result: await window.browserModeAPI.runTool(targetFromStoreId(targetKey), tool, args) });
    } catch (error) {
      setFailure(errorMessage(error));
    }
  }

  return (
    <div className="flex h-full">
      <div className="flex w-96 shrink-0 flex-col gap-3 overflow-y-auto border-border border-r px-6 py-4">
        <Select aria-label="目标" options={targetOptions} value={targetKey} onChange={setChosenKey} />
        <Select
          aria-label="工具"
          options={TOOL_OPTIONS}
          value={tool}
          onChange={(name: string | null) => name && chooseTool(name as BrowserToolName)}
        />
        <Textarea
          aria-label="参数"
          rows={10}
          spellCheck={false}
          className="font-mono text-xs"
          value={argumentText}
          onChange={(event) => setArgumentText(event.target.value)}
        />
        <Button onClick={run}>运行工具</Button>
        <p role="alert" className="wrap-anywhere text-destructive">
          {failure}
        </p>
      </div>
      <div className="min-w-0 flex-1 overflow-auto p-4">{answer && <JsonTree value={answer} />}</div>
    </div>
  );
}
