import JsonView from "@uiw/react-json-view";

/** Opened to its first level; each part can be copied. */
export function JsonTree({ value }: { value: object }) {
  return (
    <JsonView
      value={value}
      collapsed={1}
      displayDataTypes={false}
      highlightUpdates={false}
      shortenTextAfterLength={200}
      className="wrap-anywhere font-mono! text-xs!"
    />
  );
}
