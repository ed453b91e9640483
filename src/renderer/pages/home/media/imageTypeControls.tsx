/*
 * Draws the image types of a media field, one row per option, with a count beside the type. The
 * field's value is a list where several types may be ticked and a single text where one is picked.
 * Neither control keeps state: both read the held value from the form and report each action
 * through `onChange` as a partial change. A choice goes out as `values` under the field's id,
 * while the shared stepper sends `counts` under the type's own value.
 */
import { MinusIcon } from "@phosphor-icons/react/Minus";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { clamp } from "es-toolkit";
import type { ReactNode } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { Checkbox } from "../../../ui-kit/controls/Checkbox.tsx";
import { Radio } from "../../../ui-kit/controls/Radio.tsx";
import { RadioGroup } from "../../../ui-kit/controls/RadioGroup.tsx";
import { asList, asText } from "../form/fieldValues.ts";
import type { ScenarioFieldOption } from "../templates/catalogRecords.ts";
import type { MediaControlProps } from "./MediaControlProps.ts";
import { countOf, heldValue } from "./MediaEntries.ts";
import { mediaLabel } from "./mediaLabel.ts";

const FRAME = "min-w-0 gap-0 divide-y divide-border rounded-md border border-input";
const ROW = "flex h-11 items-center justify-between gap-2 px-3";

/** Any number of types, each with its count and its own fields. */
export function ImageTypes({
  renderTypeFields,
  ...props
}: MediaControlProps & { renderTypeFields(type: string): ReactNode }) {
  const { field, form, onChange } = props;
  // A newly ticked type goes to the end, so the list follows the order of ticking and not that of
  // the options: ticking B, then A gives [B, A]. Unticking filters the type out and sends nothing
  // about its count.
  const chosen = asList(heldValue(form, field));
  const toggle = (type: string, isOn: boolean) =>
    onChange({ values: { [field.id]: isOn ? [...chosen, type] : chosen.filter((other) => other !== type) } });

  return (
    <fieldset aria-label={mediaLabel(field.label)} className={FRAME}>
      {field.options?.map((option) => {
        // The stepper and the type's own fields are mounted only while the type is ticked, so any
        // local state inside them is lost on unticking.
        const isChosen = chosen.includes(option.value);
        return (
          <div key={option.value} data-image-type={option.value}>
            <div className={ROW}>
              <Checkbox checked={isChosen} onChange={(isOn) => toggle(option.value, isOn)}>
                {mediaLabel(option.label)}
              </Checkbox>
              {isChosen && <ImageCountStepper {...props} option={option} />}
            </div>
            {isChosen && <div className="flex flex-col gap-2 px-3 pb-3">{renderTypeFields(option.value)}</div>}
          </div>
        );
      })}
    </fieldset>
  );
}

/** One of the types, with its count. */
export function APlusTypes(props: MediaControlProps) {
  // Unlike the checkbox rows, each row here shows its stepper whether or not it is picked. A step
  // sends `counts` alone, so changing the count of a type doesn't select it.
  const { field, form, onChange } = props;
  return (
    <RadioGroup
      aria-label={mediaLabel(field.label)}
      className={FRAME}
      value={asText(heldValue(form, field))}
      onChange={(type) => onChange({ values: { [field.id]: type } })}
    >
      {field.options?.map((option) => (
        <div key={option.value} className={ROW}>
          <Radio value={option.value}>{mediaLabel(option.label)}</Radio>
          <ImageCountStepper {...props} option={option} />
        </div>
      ))}
    </RadioGroup>
  );
}

function ImageCountStepper({ field, form, option, onChange }: MediaControlProps & { option: ScenarioFieldOption }) {
  const { t } = useTranslation("common");
  // These bounds come from the field and apply to each type by itself, not to the sum over the
  // types.
  const { min = 1, max = 5 } = field.media ?? {};
  const count = countOf(form, option.value);
  const type = mediaLabel(option.label);
  // The disabled buttons already stop at the bounds, but clamping also brings back a held count
  // that lies outside them. With a maximum of 5 and a held 7, one step down gives clamp(6, 1, 5) =
  // 5.
  const step = (by: number) => onChange({ counts: { [option.value]: clamp(count + by, min, max) } });
  return (
    <div className="flex items-center">
      <Button
        variant="outline"
        size="icon"
        aria-label={t("mediaDecreaseCount", { type })}
        disabled={count <= min}
        onClick={() => step(-1)}
      >
        <MinusIcon aria-hidden size={12} weight="bold" />
      </Button>
      <output className="w-8 text-center">{count}</output>
      <Button
        variant="outline"
        size="icon"
        aria-label={t("mediaIncreaseCount", { type })}
        disabled={count >= max}
        onClick={() => step(1)}
      >
        <PlusIcon aria-hidden size={12} weight="bold" />
      </Button>
    </div>
  );
}
