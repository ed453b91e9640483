import { Disclosure } from "../parts/Disclosure.tsx";
import { CodeText } from "../parts/texts.tsx";

/** The whole value, which may be large: it is written only when opened. */
export function RawJson({ title, value }: { title: string; value: unknown }) {
  return (
    <Disclosure title={title}>
      <JsonText value={value} />
    </Disclosure>
  );
}

function JsonText({ value }: { value: unknown }) {
  return <CodeText className="rounded-md bg-gray-50 p-3">{JSON.stringify(value, null, 2)}</CodeText>;
}
