import * as Flags from "country-flag-icons/react/1x1";
import { COUNTRY_NAME_CODES } from "./countryNames.ts";

const FLAGS = new Map(Object.entries(Flags));

interface SiteBadgeProps {
  countryCode: string;
  /** Shown in place of the code. */
  label?: string | null;
}

/** A marketplace's country: its flag, as far as there is one, and its name or code. */
export function SiteBadge({ countryCode, label }: SiteBadgeProps) {
  const country = resolveSiteCountry(countryCode, label);
  const Flag = country && flagOf(country);
  return (
    <span className="flex items-center gap-1.5">
      {Flag && <Flag aria-hidden className="size-4 shrink-0 rounded-full ring-1 ring-border" />}
      {label?.trim() || normalizeCode(countryCode) || "—"}
    </span>
  );
}

/** The country whose flag to show, or "". */
export function resolveSiteCountry(countryCode: string, label?: string | null): string {
  const code = normalizeCode(countryCode);
  const country = code === "UK" ? "GB" : code;
  if (flagOf(country)) return country;
  const name = label?.trim() ?? "";
  return COUNTRY_NAME_CODES.get(name) ?? COUNTRY_NAME_CODES.get(name.toLowerCase()) ?? "";
}

/** A part of a country has its flag under a name like "GB_ENG". */
const flagOf = (country: string) => FLAGS.get(country.replace("-", "_"));

const normalizeCode = (code: string) => code.trim().toUpperCase();
