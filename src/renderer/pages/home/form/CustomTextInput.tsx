import { FieldError } from "../../../ui-kit/controls/Field.tsx";
import { Input, type InputProps } from "../../../ui-kit/controls/Input.tsx";
import { checkCustomTextLength } from "./fieldValues.ts";

interface CustomTextInputProps extends Pick<InputProps, "ref" | "placeholder" | "onKeyDown"> {
  label: string;
  value: string;
  onChange(text: string): void;
}

/** Takes a text that is too long, and says so: cutting it would break into what an input method is composing. */
export function CustomTextInput({ label, onChange, ...props }: CustomTextInputProps) {
  const error = checkCustomTextLength(props.value, label);
  return (
    <div className="flex flex-col gap-1">
      <Input
        aria-label={props.placeholder ?? label}
        error={error !== undefined}
        onChange={(event) => onChange(event.target.value)}
        {...props}
      />
      {error && <FieldError className="text-xs">{error}</FieldError>}
    </div>
  );
}
