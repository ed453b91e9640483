import { useState } from "react";
import { Input } from "../../../ui-kit/controls/Input.tsx";
import { type EditEnd, useInPlaceEdit } from "../../../ui-kit/controls/useInPlaceEdit.ts";

interface InlineNameFieldProps {
  label: string;
  name?: string;
  /** Null when nothing is to change: the edit was given up, or the field is empty. */
  onDone(name: string | null, how: EditEnd): void;
}

/** In the place of a row's name. */
export function InlineNameField({ label, name = "", onDone }: InlineNameFieldProps) {
  const [text, setText] = useState(name);
  const { field } = useInPlaceEdit((how) => onDone((how.keeps && text.trim()) || null, how));
  return (
    <Input
      value={text}
      aria-label={label}
      placeholder={label}
      className="min-w-0 flex-1"
      fieldClassName="h-6 rounded-sm px-1"
      inputClassName="text-xs"
      onChange={({ target }) => setText(target.value)}
      {...field}
    />
  );
}
