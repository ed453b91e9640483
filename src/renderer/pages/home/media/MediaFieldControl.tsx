/*
 * Turns one field of the catalog into a row of the media form. Picture uploads bring their own
 * label and help and leave early; the other fields get both here, around a Control that is picked
 * by `media.control` first and by the field's type after that. For image types the path is
 * recursive: the fields that depend on a type are rendered through MediaFieldControl again.
 * Nothing is stored here, as values are read from `form` and edits go up as partial changes.
 */
import { ArrowElbowDownRightIcon } from "@phosphor-icons/react/ArrowElbowDownRight";
import { useId } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { cn } from "../../../ui-kit/cn.ts";
import { Input } from "../../../ui-kit/controls/Input.tsx";
import { Textarea } from "../../../ui-kit/controls/Textarea.tsx";
import { Select } from "../../../ui-kit/select/Select.tsx";
import { CustomTextInput } from "../form/CustomTextInput.tsx";
import { FieldLabel } from "../form/FieldLabel.tsx";
import { asText } from "../form/fieldValues.ts";
import { Pills } from "../form/Pills.tsx";
import { AspectRatioGlyph } from "./AspectRatioGlyph.tsx";
import { DurationSlider } from "./DurationSlider.tsx";
import { HelpIcon } from "./HelpIcon.tsx";
import { APlusTypes, ImageTypes } from "./imageTypeControls.tsx";
import type { MediaControlProps } from "./MediaControlProps.ts";
import { durationRange, heldValue, isVideoReference } from "./MediaEntries.ts";
import { MediaUploadField } from "./MediaUploadField.tsx";
import { mediaLabel } from "./mediaLabel.ts";
import { ReferenceVideoField } from "./ReferenceVideoField.tsx";

/** One field of the media form. A field of an image type is indented, with its label beside it. */
export function MediaFieldControl(props: MediaControlProps) {
  const { field } = props;
  const { language } = useTranslation("common");
  const id = useId();
  // A field with `visibleWhen` belongs to an image type, which is what puts its label beside the
  // control.
  const inline = field.media?.visibleWhen !== undefined;
  const control = field.media?.control;
  const isSelect = field.type === "singleSelect" && !control;
  // A text input shows the placeholder inside itself. Choices have no such place, so there it
  // becomes a help text: behind an icon when the row is inline, else as a line under the control.
  const help = (isSelect || control === "imageTypes" || control === "pills") && mediaLabel(field.placeholder);

  // A video reference may have an upload rule too, but it must reach Control, since it can also be
  // a link.
  if (field.media?.upload && !isVideoReference(field)) {
    return (
      <div data-field={field.templateKey} className={cn("grid", inline && "pl-6")}>
        <MediaUploadField {...props} />
      </div>
    );
  }
  // Both class names are written out in full because Tailwind finds classes by scanning the source
  // text.
  const columns = language === "en" ? "grid-cols-[8rem_minmax(0,1fr)]" : "grid-cols-[7rem_minmax(0,1fr)]";
  return (
    <div data-field={field.templateKey} className={cn("grid gap-2", inline && ["items-start pl-6", columns])}>
      <div className={cn("flex items-center gap-1", inline && "min-h-9 [&>label]:font-normal")}>
        {inline && <ArrowElbowDownRightIcon aria-hidden size={12} className="shrink-0 text-gray-500" />}
        <FieldLabel htmlFor={id} required={field.required}>
          {mediaLabel(field.label)}
        </FieldLabel>
        {inline && help && <HelpIcon text={help} />}
      </div>
      <div className="flex flex-col gap-2">
        <Control id={id} {...props} />
        {!inline && help && <p className="text-muted-foreground text-xs">{help}</p>}
      </div>
    </div>
  );
}

/**
 * Picks the input for the field. A `media.control` without a case of its own falls through to the
 * choice by type below the switch.
 */
function Control({ id, ...props }: MediaControlProps & { id: string }) {
  const { field, form, onChange } = props;
  const { t } = useTranslation("common");
  const label = mediaLabel(field.label);
  const value = asText(heldValue(form, field));
  // Clearing stores an empty string and doesn't remove the entry. heldValue falls back to the
  // default just for a missing entry, so a cleared field with the default "4k" stays empty.
  const setValue = (next: string | null) => onChange({ values: { [field.id]: next ?? "" } });
  // Only the label is replaced. The value must stay as the catalog has it, because the custom
  // option and the validity check compare it.
  const options = (field.options ?? []).map((option) => ({ ...option, label: mediaLabel(option.label) }));

  switch (field.media?.control) {
    case "videoReference":
      return <ReferenceVideoField id={id} {...props} />;
    case "imageTypes": {
      const fieldsOf = (type: string) => form.fields.filter(({ media }) => media?.visibleWhen === type);
      const renderTypeFields = (type: string) =>
        fieldsOf(type).map((typeField) => <MediaFieldControl key={typeField.id} {...props} field={typeField} />);
      return <ImageTypes {...props} renderTypeFields={renderTypeFields} />;
    }
    case "aPlusTypes":
      return <APlusTypes {...props} />;
    case "duration":
      return <DurationSlider id={id} {...durationRange(field)} value={value} onChange={setValue} />;
    // A value with a colon, such as "16:9", is taken for a ratio and gets a glyph; one without a
    // colon shows its label alone.
    case "pills": {
      const pills = options.map((option) => ({
        value: option.value,
        label: (
          <>
            {option.value.includes(":") && <AspectRatioGlyph ratio={option.value} />}
            {option.label}
          </>
        ),
      }));
      return <Pills aria-label={label} options={pills} value={value} onChange={setValue} />;
    }
  }

  // The custom text is kept apart from the choice, so it is still there when the user picks
  // another option and then returns to the custom one.
  if (field.type === "singleSelect") {
    return (
      <>
        <Select
          id={id}
          options={options}
          placeholder={t("mediaSelectPlaceholder")}
          value={value || null}
          onChange={setValue}
        />
        {value === field.customOptionValue && (
          <CustomTextInput
            label={label}
            placeholder={t("mediaCustomPlaceholder", { field: label })}
            value={form.customTexts[field.id] ?? ""}
            onChange={(text) => onChange({ customTexts: { [field.id]: text } })}
          />
        )}
      </>
    );
  }
  const text = { id, value, placeholder: mediaLabel(field.placeholder) };
  return field.type === "textarea" ? (
    <Textarea {...text} resizable={false} onChange={(event) => setValue(event.target.value)} />
  ) : (
    <Input
      {...text}
      type={field.type === "number" ? "number" : "text"}
      onChange={(event) => setValue(event.target.value)}
    />
  );
}
