/*
 * Turns Input into a search field that hands its owner the text instead of the event. The
 * placeholder, or the kit's own text where none is given, is the accessible name too.
 */
import { MagnifyingGlassIcon } from "@phosphor-icons/react/MagnifyingGlass";
import { useKitTexts } from "../KitTextsProvider.tsx";
import { Input, type InputProps } from "./Input.tsx";

export interface SearchInputProps
  extends Pick<InputProps, "ref" | "placeholder" | "className" | "fieldClassName" | "clearable" | "onKeyDown"> {
  value: string;
  onChange: (text: string) => void;
}

export function SearchInput({ onChange, placeholder, ...props }: SearchInputProps) {
  const texts = useKitTexts();
  return (
    <Input
      aria-label={placeholder ?? texts.searchPlaceholder}
      placeholder={placeholder ?? texts.searchPlaceholder}
      prefix={<MagnifyingGlassIcon size={16} />}
      onChange={(event) => onChange(event.target.value)}
      {...props}
    />
  );
}
