import { MagnifyingGlassIcon } from "@phosphor-icons/react/MagnifyingGlass";
import { Input, type InputProps } from "./Input.tsx";

export interface SearchInputProps
  extends Pick<InputProps, "ref" | "placeholder" | "className" | "fieldClassName" | "onKeyDown"> {
  value: string;
  onChange: (text: string) => void;
}

export function SearchInput({ onChange, placeholder = "Search...", ...props }: SearchInputProps) {
  return (
    <Input
      aria-label={placeholder}
      placeholder={placeholder}
      prefix={<MagnifyingGlassIcon size={16} />}
      onChange={(event) => onChange(event.target.value)}
      {...props}
    />
  );
}
