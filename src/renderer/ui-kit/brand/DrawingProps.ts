/** What every drawing of the brand takes. They are decoration: the text beside them says what they mean. */
export interface DrawingProps {
  /** Width and height in pixels. */
  size?: number;
  className?: string;
}
