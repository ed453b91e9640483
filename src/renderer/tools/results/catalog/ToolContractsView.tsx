/*
 * Describes tools from a result that maps their names to contracts. The names are put in order
 * first, then Contract draws the description, the input schema and the raw JSON of each one.
 * SchemaNodeView walks the schema by calling itself for nested properties and array items. A
 * result without a map of tools is printed as text.
 */
import { isPlainObject } from "@korvane/protocol";
import { asList, asRecord, type LooseRecord } from "#shared/looseRecords.ts";
import { parseJson } from "../../../chat/runtime/tools/toolArguments.ts";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Badge } from "../../../ui-kit/display/Badge.tsx";
import { Disclosure } from "../parts/Disclosure.tsx";
import { Rows } from "../parts/Rows.tsx";
import { Caption, EmptyNote, PlainText, Waiting } from "../parts/texts.tsx";
import type { ResultViewProps } from "../ResultViewProps.ts";
import { asText, textsIn } from "../resultValues.ts";
import { RawJson } from "./RawJson.tsx";

/** What each tool does and takes, in the order in which they were asked for. */
export function ToolContractsView({ resultContent, argsRaw, isRunning }: ResultViewProps & { argsRaw: string }) {
  const { t } = useTranslation("chat");
  if (isRunning && !resultContent) return <Waiting text="fetching" />;
  const { tools } = asRecord(parseJson(resultContent));
  if (!isPlainObject(tools)) return <PlainText>{resultContent}</PlainText>;
  const answered = keysOfObjectsIn(tools);
  // Names that were asked for but have no contract are left out, as there would be nothing to
  // open.
  const asked = textsIn(asRecord(parseJson(argsRaw)).toolNames).filter((name) => answered.includes(name));
  if (answered.length === 0) return <EmptyNote>{t("tool.noToolContracts")}</EmptyNote>;
  // A Set keeps the place of the first occurrence, so the asked names lead and the others follow
  // without repeats: asked b, a and answered a, b, c give b, a, c.
  return (
    <Rows items={[...new Set([...asked, ...answered])]}>
      {(name) => (
        <Disclosure title={<span className="font-mono text-xs">{name}</span>} startsOpen>
          <Contract contract={asRecord(tools[name])} />
        </Disclosure>
      )}
    </Rows>
  );
}

function Contract({ contract }: { contract: LooseRecord }) {
  const schema = asRecord(contract.inputSchema);
  const { type, properties, items } = schema;
  // The heading and tree are drawn when there is a type, an enum, properties or items to show. A
  // schema with none of these, such as one built from anyOf alone, is left to the raw JSON.
  const isSchema = typeof type === "string" || Array.isArray(schema.enum) || [properties, items].some(isPlainObject);
  return (
    <div className="space-y-2 pl-4.5">
      <PlainText className="text-muted-foreground">{asText(contract.description)}</PlainText>
      {isSchema && (
        <>
          <h3 className="font-medium">Input schema</h3>
          <SchemaNodeView name="root" schema={schema} />
        </>
      )}
      <RawJson title="Raw JSON" value={contract} />
    </div>
  );
}

interface SchemaNode {
  name: string;
  schema: LooseRecord;
  isRequired?: boolean;
}

/**
 * The recursion ends at a schema with neither object-valued properties nor an items object. Since
 * the schema was parsed from JSON it cannot contain itself, so no depth limit is needed to end it.
 */
function SchemaNodeView({ name, schema, isRequired }: SchemaNode) {
  // Written as JSON, the string "1" keeps its quotes and stays distinct from the number 1.
  const choices = asList(schema.enum).map((choice) => JSON.stringify(choice));
  const properties = asRecord(schema.properties);
  const members = keysOfObjectsIn(properties).map(
    (key): SchemaNode => ({
      name: key,
      schema: asRecord(properties[key]),
      isRequired: asList(schema.required).includes(key),
    }),
  );
  // The element schema of an array joins the tree as one more member, and carries no required mark
  // because that list speaks of properties.
  if (isPlainObject(schema.items)) members.push({ name: "items", schema: schema.items });
  return (
    <div className="space-y-1">
      <p className="flex items-center gap-1.5">
        <span className="font-mono text-xs/5">{name}</span>
        {typeof schema.type === "string" && <Badge>{schema.type}</Badge>}
        {isRequired && <Badge variant="info">Required</Badge>}
      </p>
      {choices.length > 0 && <Caption>{`enum: ${choices.join(", ")}`}</Caption>}
      <Rows items={members} look="tree">
        {(member) => <SchemaNodeView {...member} />}
      </Rows>
    </div>
  );
}

/**
 * Entries that are not objects are skipped, among them the schemas true and false that JSON Schema
 * allows, so callers can treat each returned key as holding a record.
 */
function keysOfObjectsIn(record: LooseRecord): string[] {
  return Object.keys(record).filter((key) => isPlainObject(record[key]));
}
