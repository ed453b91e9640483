/*
 * A controlled select for models: the caller owns the value and the list, and hears of a choice
 * through onChange. Opening it notes where the focus was and starts onOpen, whose progress shows
 * only while the list is empty. The trigger finds a label even for a value that isn't listed, and
 * each row works out for itself whether it can be chosen. All of them treat AUTO_MODEL apart, with
 * translated texts in place of the model's own.
 */
import { Select } from "@base-ui/react/select";
import type { ModelOption } from "@korvane/protocol";
import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { CheckIcon } from "@phosphor-icons/react/Check";
import { CubeIcon } from "@phosphor-icons/react/Cube";
import { type RefObject, useState } from "react";
import { chatControlTexts } from "../../../../i18n/chatControlTexts.ts";
import { useTexts, useTranslation } from "../../../../i18n/useTranslation.ts";
import { Spinner } from "../../../../ui-kit/brand/Spinner.tsx";
import { cn } from "../../../../ui-kit/cn.ts";
import { useWayBack } from "../../../../ui-kit/cursorInText.ts";
import { Badge, type BadgeProps } from "../../../../ui-kit/display/Badge.tsx";
import { type Align, POPUP_CARD, type Side } from "../../../../ui-kit/overlays/popupCard.ts";
import { Tooltip } from "../../../../ui-kit/overlays/Tooltip.tsx";
import { useObservedWidth } from "../../../../ui-kit/useObservedWidth.ts";
import { PickerNotice } from "../pickers/PickerPopup.tsx";
import { isPlanModeUnsupportedModel } from "./isPlanModeUnsupportedModel.ts";
import { AUTO_MODEL } from "./useModelCatalogQuery.ts";

type ElementRef = RefObject<HTMLElement | null>;

export interface ModelPickerProps {
  models: readonly ModelOption[];
  value: string | null | undefined;
  /** Names the value while the list doesn't. */
  valueDisplayName?: string | null;
  disabled?: boolean;
  /**
   * Draws a border around the trigger and keeps its icon beside the label. It has no effect on the
   * "text" variant.
   */
  compact?: boolean;
  triggerVariant?: "button" | "text";
  invalid?: boolean;
  /**
   * Disables the rows of models that can't plan.
   */
  planModeSelected?: boolean;
  maxTriggerWidth?: number;
  onChange(model: ModelOption): void;
  /** The picker counts as loading until what this returns has settled. */
  onOpen?(): unknown;
  /**
   * The popup's width follows widthRef and its position anchorRef, so the two may be different
   * elements.
   */
  popupLayout?: { anchorRef?: ElementRef; widthRef?: ElementRef; side?: Side; align?: Align; sideOffset?: number };
}

/**
 * Used as long as no width has been observed, as when no widthRef is given.
 */
const DEFAULT_WIDTH_PX = 224;
/**
 * The keys are upper case because a row trims and upper-cases its label before the lookup: " low "
 * finds LOW and gets "success". A label that isn't here gets no badge.
 */
const COST_TIERS: Record<string, BadgeProps["variant"]> = {
  LOW: "success",
  MEDIUM: "info",
  HIGH: "warning",
  PREMIUM: "error",
};

/**
 * The remaining props go on to ModelTrigger as they are, so a prop added for the trigger needs no
 * change here.
 */
export function ModelPicker({ onOpen, onChange, popupLayout = {}, ...props }: ModelPickerProps) {
  const { models, value, disabled, planModeSelected = false } = props;
  const { anchorRef, widthRef, side = "top", align = "end", sideOffset = 4 } = popupLayout;
  const texts = useTexts(chatControlTexts);
  const width = useObservedWidth(widthRef) ?? DEFAULT_WIDTH_PX;
  const [isLoading, setLoading] = useState(false);
  const { noteOpening, finalFocus, onKeyDownCapture } = useWayBack();

  async function load() {
    setLoading(true);
    // allSettled also takes a plain value, and a rejected promise still lets the loading state
    // end.
    await Promise.allSettled([onOpen?.()]);
    setLoading(false);
  }

  // Null stands for "nothing chosen". With undefined, Base UI would take the select as
  // uncontrolled and keep a value of its own.
  return (
    <Select.Root
      value={value ?? null}
      disabled={disabled}
      modal={false}
      onOpenChange={(open) => {
        // Closing needs no work here; what follows is for opening only.
        if (!open) return;
        noteOpening();
        // Not awaited, so the popup opens at once with the models already known.
        void load();
      }}
      onValueChange={(modelRef, { reason }) => {
        // The select reports only the modelRef, while onChange is owed the whole model.
        const model = models.find((option) => option.modelRef === modelRef);
        // The list would also change the value by itself, when that isn't among its models.
        if (model && reason === "item-press") onChange(model);
      }}
    >
      <ModelTrigger {...props} />
      <Select.Portal>
        <Select.Positioner
          {...{ side, align, sideOffset }}
          anchor={anchorRef}
          alignItemWithTrigger={false}
          className="z-popover"
        >
          <Select.Popup
            {...{ finalFocus, onKeyDownCapture }}
            style={{ width }}
            className={cn(POPUP_CARD, "overflow-hidden")}
          >
            {models.length === 0 && (
              <PickerNotice>
                {isLoading && <Spinner size={14} />}
                {texts(isLoading ? "modelsLoading" : "noModelsAvailable")}
              </PickerNotice>
            )}
            <Select.List
              aria-label={texts("selectModel")}
              className="max-h-[min(283px,var(--available-height))] scroll-py-1 overflow-y-auto p-1 empty:hidden"
            >
              {models.map((model) => (
                <ModelRow key={model.modelRef} model={model} planModeSelected={planModeSelected} />
              ))}
            </Select.List>
          </Select.Popup>
        </Select.Positioner>
      </Select.Portal>
    </Select.Root>
  );
}

function ModelTrigger(props: Omit<ModelPickerProps, "onChange">) {
  const { models, value, valueDisplayName, compact, triggerVariant = "button", invalid, maxTriggerWidth } = props;
  const { t } = useTranslation("chat");
  const texts = useTexts(chatControlTexts);
  const listedName = models.find(({ modelRef }) => modelRef === value)?.displayName;
  // With || an empty name falls through as well. For the value "m1" the label is its listed name,
  // else valueDisplayName, else "m1" itself; with no value and no name there is no label, and the
  // icon stands alone.
  const label = value === AUTO_MODEL ? t("model.auto") : listedName || valueDisplayName || value;
  const isButton = triggerVariant === "button";
  // A boxed trigger shows the icon at every width. An unboxed button with a label shows it only in
  // a narrow composer, where label and caret are hidden, and the text variant keeps its label
  // throughout.
  const isBoxed = isButton && compact;
  // Within a narrow composer the icon stands for the label.
  const whenRoomy = isButton && "@max-[392px]/composer:hidden";
  return (
    <Select.Trigger
      aria-label={texts("selectModel")}
      aria-invalid={invalid || undefined}
      title={label ?? undefined}
      style={{ maxWidth: maxTriggerWidth }}
      className={cn(
        "focus-ring flex h-7 min-w-0 items-center gap-1 rounded-md px-2 font-medium text-gray-600 text-xs enabled:hover:bg-gray-50 data-disabled:cursor-not-allowed data-popup-open:bg-gray-100 data-disabled:opacity-50 [&_svg]:shrink-0",
        isBoxed && "border border-input",
        invalid && "text-destructive ring-1 ring-destructive",
      )}
    >
      <CubeIcon
        aria-hidden
        size={16}
        className={cn(label && !isBoxed && ["hidden", isButton && "@max-[392px]/composer:block"])}
      />
      {label && (
        <>
          <span className={cn("truncate", whenRoomy)}>{label}</span>
          <CaretDownIcon aria-hidden size={12} weight="bold" className={cn("text-gray-500", whenRoomy)} />
        </>
      )}
    </Select.Trigger>
  );
}

function ModelRow({ model, planModeSelected }: { model: ModelOption; planModeSelected: boolean }) {
  const { t } = useTranslation("chat");
  const isAuto = model.modelRef === AUTO_MODEL;
  // Only some models carry these fields. For the others all three come from an empty object, so
  // the row has neither badge nor brief of its own.
  const {
    modelBrief,
    modelCostLabel,
    modelCostLabelRaw = "",
  } = "multiplier" in model ? model : ({} as Record<string, undefined>);
  // The raw label picks the colour, while the badge shows modelCostLabel. Both are needed for a
  // badge to appear.
  const tier = COST_TIERS[modelCostLabelRaw.trim().toUpperCase()];
  const brief = isAuto ? t("model.autoDescription") : modelBrief;
  // Such a row stays visible but disabled, and its tooltip says why. A model that is merely
  // unavailable is disabled without that text.
  const cannotPlan = planModeSelected && isPlanModeUnsupportedModel(model);
  // The line under the automatic model sets it apart from the models that come after it.
  return (
    <>
      <Tooltip content={cannotPlan && t("editor.planModeUnsupported")}>
        <Select.Item
          value={model.modelRef}
          disabled={model.availability === "unavailable" || cannotPlan}
          className="flex min-h-8 select-none items-center gap-2 rounded-md px-2 py-1.5 outline-none data-disabled:cursor-not-allowed data-highlighted:bg-accent data-disabled:opacity-50"
        >
          <span className="min-w-0 flex-1">
            <span className="flex items-center gap-2">
              <span className="truncate">{isAuto ? t("model.auto") : (model.displayName ?? model.modelRef)}</span>
              {tier && modelCostLabel && <Badge variant={tier}>{modelCostLabel}</Badge>}
            </span>
            {brief && <span className="block text-muted-foreground text-xs">{brief}</span>}
          </span>
          <Select.ItemIndicator>
            <CheckIcon aria-hidden size={14} weight="bold" className="text-primary" />
          </Select.ItemIndicator>
        </Select.Item>
      </Tooltip>
      {isAuto && <div aria-hidden className="-mx-1 my-1 h-px bg-border" />}
    </>
  );
}
