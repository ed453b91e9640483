import { xor } from "es-toolkit";

interface DayTogglesProps {
  days: { value: number; label: string; name?: string }[];
  chosen: number[];
  onChange(chosen: number[]): void;
}

/** Seven in a row. The last chosen day stays chosen. */
export function DayToggles({ days, chosen, onChange }: DayTogglesProps) {
  function toggle(day: number) {
    const next = xor(chosen, [day]);
    if (next.length > 0) onChange(next);
  }
  return (
    <div className="grid grid-cols-7 gap-1">
      {days.map(({ value, label, name }) => (
        <button
          key={value}
          type="button"
          aria-label={name}
          aria-pressed={chosen.includes(value)}
          onClick={() => toggle(value)}
          className="focus-ring size-8 justify-self-center rounded-full text-xs hover:bg-gray-50 aria-pressed:bg-primary aria-pressed:text-primary-foreground"
        >
          {label}
        </button>
      ))}
    </div>
  );
}
