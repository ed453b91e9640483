/*
 * Draws one field of a form: its label, and the control that suits its type, data source and
 * custom option. A control gets the current entry and answers with a whole new one, so whatever a
 * change leaves out of it is dropped. Plain choices are built here, while campaigns, accounts and
 * typed references have controls of their own.
 */
import { useId } from "react";
import { Input } from "../../../ui-kit/controls/Input.tsx";
import { Textarea } from "../../../ui-kit/controls/Textarea.tsx";
import { Select } from "../../../ui-kit/select/Select.tsx";
import { AccountField } from "../options/AccountField.tsx";
import { CampaignField } from "../options/CampaignField.tsx";
import { CustomOptionSelect } from "./CustomOptionSelect.tsx";
import { CustomTextInput } from "./CustomTextInput.tsx";
import { DateRangeInput } from "./DateRangeInput.tsx";
import { askForCustomText, type FieldControlProps, hasCustomOption } from "./FieldEntry.ts";
import { FieldLabel } from "./FieldLabel.tsx";
import { asList, asText } from "./fieldValues.ts";
import { TypedReferenceField } from "./TypedReferenceField.tsx";

type ControlProps = FieldControlProps & { dependencyValue: string | undefined };

/** One field of the generic form, with its label. */
export function ScenarioFieldControl(props: Omit<ControlProps, "id">) {
  // Ties the label to the control: both get this id.
  const id = useId();
  return (
    <div data-field={props.field.templateKey} className="flex flex-col gap-2">
      <FieldLabel htmlFor={id} required={props.field.required}>
        {props.field.label}
      </FieldLabel>
      {/* Choices and search that were for another account must not stay on offer, even when the next load fails. */}
      <Control key={props.dependencyValue} id={id} {...props} />
    </div>
  );
}

function Control(props: ControlProps) {
  const { id, field, entry, onChange } = props;
  const { type, placeholder, dataSource } = field;
  const text = asText(entry.value);
  // Replaces the whole entry, so an earlier promptValue or customText goes with the old value.
  const setValue = (value: string) => onChange({ value });
  switch (type) {
    case "singleSelect":
    case "multiSelect":
      // Comes before the check for a multiple choice, because campaigns use one control for both
      // types.
      if (dataSource?.resolver === "adCampaigns") return <CampaignField {...props} />;
      if (type === "multiSelect") return <MultipleChoice {...props} />;
      if (dataSource) return <AccountField {...props} />;
      // SingleChoice asks for dates when its custom option is chosen, so a custom option that
      // takes text needs the other control.
      return field.customInput === "text" ? <CustomOptionSelect {...props} /> : <SingleChoice {...props} />;
    case "typedReference":
      return <TypedReferenceField {...props} />;
    case "dateRange":
      // Until both dates are there this reports an empty text, while the picker itself keeps the
      // half range.
      return <DateRangeInput id={id} initialText={text} onChange={setValue} />;
    case "textarea":
      return (
        <Textarea
          {...{ id, placeholder }}
          resizable={false}
          value={text}
          onChange={(event) => setValue(event.target.value)}
        />
      );
    // Types without a case of their own end here. Number and date are passed on to the input, and
    // the rest become plain text.
    default:
      return (
        <Input
          {...{ id, placeholder }}
          type={type === "number" || type === "date" ? type : "text"}
          value={text}
          onChange={(event) => setValue(event.target.value)}
        />
      );
  }
}

/**
 * Another choice replaces the entry, and the dates of the custom option go with it. Choosing the
 * same option again is ignored, which keeps them. A cleared choice arrives as null and is stored
 * as an empty text.
 */
function SingleChoice({ id, field, entry, onChange }: FieldControlProps) {
  const { value, customText = "" } = entry;
  return (
    <>
      <Select
        id={id}
        options={field.options ?? []}
        placeholder={field.placeholder ?? "请选择"}
        value={asText(value) || null}
        onChange={(next) => next !== value && onChange({ value: next ?? "" })}
      />
      {hasCustomOption(field, value) && (
        <DateRangeInput initialText={customText} onChange={(dates) => onChange({ value, customText: dates })} />
      )}
    </>
  );
}

/**
 * The custom text stays for as long as the custom option is among the new choices. With 其他 chosen
 * and 墨西哥 typed, adding 美国 keeps 墨西哥, but taking 其他 away drops it.
 */
function MultipleChoice({ id, field, entry, onChange }: FieldControlProps) {
  return (
    <>
      <Select
        id={id}
        multiple
        options={field.options ?? []}
        placeholder={field.placeholder ?? "请选择"}
        value={asList(entry.value)}
        onChange={(value) => onChange(hasCustomOption(field, value) ? { ...entry, value } : { value })}
      />
      {hasCustomOption(field, entry.value) && (
        <CustomTextInput
          label={field.label}
          placeholder={askForCustomText(field)}
          value={entry.customText ?? ""}
          onChange={(customText) => onChange({ ...entry, customText })}
        />
      )}
    </>
  );
}
