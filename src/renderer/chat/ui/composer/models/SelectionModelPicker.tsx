import type { RightActionsContext } from "../ChatComposerProps.ts";
import { ModelPicker } from "./ModelPicker.tsx";
import type { ModelSelectionHandle } from "./useModelSelection.ts";

export interface SelectionModelPickerProps extends RightActionsContext {
  selection: ModelSelectionHandle;
  /** The panel's list opens above the message box, the home page's below it. */
  side?: "top" | "bottom";
}

/** The model picker as a composer's right-hand action: `rightActions={(at) => <SelectionModelPicker {...at} selection={…} />}`. */
export function SelectionModelPicker({
  selection,
  requestedMode,
  composerRef,
  side = "top",
}: SelectionModelPickerProps) {
  return (
    <ModelPicker
      models={selection.models}
      value={selection.selectedModelRef}
      valueDisplayName={selection.selectedModelDisplayName}
      planModeSelected={requestedMode === "plan"}
      onChange={selection.handleModelChange}
      onOpen={selection.loadModelList}
      popupLayout={{ anchorRef: composerRef, widthRef: composerRef, side, align: side === "top" ? "end" : "start" }}
    />
  );
}
