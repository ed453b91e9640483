import { givesNoOrders } from "./givesNoOrders.ts";

/** Whether this change has put a text into the field, be it pasted or dropped, that others may have written. */
export const isPasted = ({ inputType = "", data }: Partial<InputEvent>) =>
  inputType.startsWith("insertFrom") && !givesNoOrders(data ?? "");
