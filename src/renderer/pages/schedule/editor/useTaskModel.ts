import type { ModelOption } from "@korvane/protocol";
import { useEffect, useRef, useState } from "react";
import { useChatTransport } from "../../../chat/runtime/ChatProvider.tsx";
import { resolveDefaultModel } from "../../../chat/runtime/transport/resolveDefaultModel.ts";
import { useLastingState } from "../../../shell/state/lastingState.tsx";
import { scheduleService } from "../service/scheduleService.ts";

type SelectedModel = Pick<ModelOption, "modelRef" | "displayName">;

/** The model of a task's runs: its own, or for a new task the one of new chats. Choosing one here leaves those alone. */
export function useTaskModel(name: string, own: SelectedModel | null) {
  const transport = useChatTransport();
  const [selected, setSelected] = useLastingState(name, own);
  /** Undefined until the picker has been opened. */
  const [models, setModels] = useState<ModelOption[]>();
  const [check, setCheck] = useState<"passed" | "running" | "failed">("passed");
  /** Only the latest check counts, and none once the editor is closed. */
  const latestCheck = useRef<object>(undefined);
  const hasOwn = own !== null;

  useEffect(() => {
    if (hasOwn) return;
    let isOpen = true;
    void resolveDefaultModel(transport).then(({ modelRef, displayName }) => {
      if (isOpen && modelRef) setSelected((now) => now ?? { modelRef, displayName: displayName ?? undefined });
    });
    return () => {
      isOpen = false;
    };
  }, [transport, hasOwn, setSelected]);

  useEffect(
    () => () => {
      latestCheck.current = undefined;
    },
    [],
  );

  async function load(): Promise<void> {
    const listed = (await transport.listModels?.().catch(() => [])) ?? [];
    const available = listed.filter(({ availability }) => availability === "available");
    setModels(available);
    setSelected((now) => available.find(({ modelRef }) => modelRef === now?.modelRef) ?? now ?? available[0] ?? null);
  }

  /** Whether the agent can run the task with it. */
  async function validate({ modelRef }: SelectedModel): Promise<boolean> {
    const thisCheck = {};
    latestCheck.current = thisCheck;
    setCheck("running");
    const isAvailable = await scheduleService.validateTaskModel(modelRef).then(
      ({ available }) => available,
      () => false,
    );
    if (latestCheck.current !== thisCheck) return false;
    setCheck(isAvailable ? "passed" : "failed");
    return isAvailable;
  }

  function select(model: SelectedModel): void {
    setSelected(model);
    void validate(model);
  }

  return { selected, models, check, load, select, validate };
}
