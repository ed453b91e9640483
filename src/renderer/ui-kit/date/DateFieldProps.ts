import type { Side } from "../overlays/popupCard.ts";
import type { DayLimits } from "./calendarDays.ts";

/** What `DatePicker` and `DateRangePicker` both take. */
export interface DateFieldProps extends DayLimits {
  /** See `formatDate`. */
  format?: string;
  disabled?: boolean;
  error?: boolean;
  allowClear?: boolean;
  placement?: Side;
  id?: string;
  className?: string;
  popupClassName?: string;
}
