import type { BiBoardSnapshot, BiDashboardReference, BiFilterClause } from "@korvane/protocol";
import type { ReactNode } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { PopoverTitle } from "../../../ui-kit/overlays/Popover.tsx";
import { BiModuleSection } from "./BiModuleSection.tsx";
import { LabelValueList } from "./LabelValueList.tsx";

/** The body of a board chip's popover. */
export function BiReferencePreview({ card }: { card: BiDashboardReference }) {
  const { t } = useTranslation("chat");
  const { context } = card;
  return (
    <>
      <div className="wrap-anywhere border-border border-b p-3">
        <PopoverTitle>{card.title}</PopoverTitle>
        <p className="text-muted-foreground">
          {t(`biReference.scope.${context?.scope ?? "legacy"}`)}
          {context &&
            context.scope !== "metric" &&
            ` · ${t("biReference.moduleCount", { count: context.modules.length })}`}
        </p>
      </div>
      <section
        aria-label={t("biReference.content")}
        // biome-ignore lint/a11y/noNoninteractiveTabindex: it scrolls, and keys must be able to scroll it
        tabIndex={0}
        className="wrap-anywhere focus-ring flex min-h-0 select-text flex-col gap-4 overflow-y-auto rounded-b-lg p-3"
      >
        {context ? (
          <SavedContext card={card} context={context} />
        ) : (
          <>
            <p className="text-muted-foreground">{t("biReference.legacy")}</p>
            <LabelValueList pairs={[{ label: t("biReference.nodeId"), value: card.locator }]} />
          </>
        )}
      </section>
    </>
  );
}

function SavedContext({ card, context }: { card: BiDashboardReference; context: BiBoardSnapshot }) {
  const { t, language } = useTranslation("chat");
  const captured = context.scope === "metric" ? undefined : context;
  const { entries, clauses } =
    context.scope === "metric" ? context.filters : { entries: context.filterEntries, clauses: [] };
  return (
    <>
      <Section title={t("biReference.source")}>
        {context.board.title && <p>{context.board.title}</p>}
        <p className="text-muted-foreground">{context.board.url}</p>
        {captured && (
          <p className="text-muted-foreground">{`${t("biReference.capturedAt")}: ${new Date(captured.capturedAt).toLocaleString(language, { hourCycle: "h23" })}`}</p>
        )}
      </Section>
      {!captured && <LabelValueList pairs={[{ label: t("biReference.metricId"), value: card.locator }]} />}
      <Section title={t("biReference.filters")}>
        <LabelValueList pairs={entries} />
        {entries.length + clauses.length === 0 && <p className="text-muted-foreground">{t("biReference.noFilters")}</p>}
        {clauses.length > 0 && <BiFilterRules clauses={clauses} />}
      </Section>
      {captured && (
        <Section title={t("biReference.snapshots")}>
          {captured.modules.map((module) => (
            <BiModuleSection key={module.moduleId} module={module} />
          ))}
        </Section>
      )}
      <details>
        <summary className="focus-ring mb-1.5 rounded-sm font-medium text-muted-foreground">
          {t("biReference.identity")}
        </summary>
        <LabelValueList
          pairs={[
            { label: t("biReference.referenceId"), value: card.placeholderId },
            { label: t("biReference.nodeId"), value: card.locatorType === "nodeId" ? card.locator : undefined },
            { label: t("biReference.reportPath"), value: context.board.reportPath },
            { label: t("biReference.dataRevision"), value: captured?.dataRevision },
          ]}
        />
      </details>
    </>
  );
}

function BiFilterRules({ clauses }: { clauses: BiFilterClause[] }) {
  const { t } = useTranslation("chat");
  return (
    <>
      <h4 className="text-muted-foreground">{t("biReference.filterRules")}</h4>
      {clauses.map(({ dimensionId, operator, values }, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a dimension may repeat, and a snapshot never changes
        <div key={index} className="rounded-md bg-gray-50 px-2 py-1.5 font-mono">
          <p>{`${dimensionId} ${operator}`}</p>
          <p className="text-muted-foreground">{JSON.stringify(values)}</p>
        </div>
      ))}
    </>
  );
}

function Section({ title, children }: { title: string; children: ReactNode }) {
  return (
    <div className="flex flex-col gap-1.5">
      <h3 className="font-semibold">{title}</h3>
      {children}
    </div>
  );
}
