export interface FieldFill {
  selectors: string[];
  value: string;
  sendsKeyEvents: boolean;
  skipsFilledField: boolean;
}
