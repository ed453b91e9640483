/*
 * Collects a target for several templates and hands it to onConfirm as one group id or as a map
 * from template code to group id. Both modes draw on the same state: the common choice also serves
 * as the default for templates without a choice of their own. After confirming, the dialog does
 * not close itself; the job from useTemplateInstalls locks the choices and replaces the buttons
 * with a progress line.
 */
import type { BoardTemplate } from "@korvane/protocol";
import { type ReactNode, useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { Spinner } from "../../../ui-kit/brand/Spinner.tsx";
import { cn } from "../../../ui-kit/cn.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { Radio } from "../../../ui-kit/controls/Radio.tsx";
import { RadioGroup } from "../../../ui-kit/controls/RadioGroup.tsx";
import { Dialog } from "../../../ui-kit/overlays/Dialog.tsx";
import { useDashboardTree } from "../service/analysisQueries.ts";
import { GroupSelect } from "./GroupSelect.tsx";
import { type TemplateParentSelection, useTemplateInstalls } from "./templateInstalls.ts";

interface BatchInstallDialogProps {
  templates: BoardTemplate[];
  /**
   * Gets a single id or null in unified mode, and in individual mode an object with an entry per
   * template code.
   */
  onConfirm(target: TemplateParentSelection): void;
  onClose(): void;
}

type Mode = "unified" | "individual";

/** Asks where several boards go: all to one group, or each to its own. Then it shows how far they are. */
export function BatchInstallDialog({ templates, onConfirm, onClose }: BatchInstallDialogProps) {
  const { t } = useTranslation("analysis");
  const nodes = useDashboardTree().data?.tree.nodes ?? [];
  const { isStarting, job } = useTemplateInstalls();
  const [mode, setMode] = useState<Mode>("unified");
  // Undefined means not chosen yet, while null is a real choice, the top level. Checks for
  // readiness must therefore compare with undefined and not test for truthiness.
  const [commonId, setCommonId] = useState<string | null>();
  // Holds just the choices that were made for single templates, keyed by template code. It lives
  // here and not in the panel, so it survives a change of mode.
  const [ownIds, setOwnIds] = useState<Record<string, string | null>>({});
  // A completed job does not count as busy, so its result does not block a new start. The check
  // for null also lets the footer read the job's counts.
  const isBusy = job !== null && job.state !== "completed";
  // Looks for an own entry first and falls back to the common group. The test is for the key and
  // not for the value: a template set to the top level has null, which "??" would wrongly replace
  // with the common id.
  const idOf = ({ templateCode }: BoardTemplate) =>
    Object.hasOwn(ownIds, templateCode) ? ownIds[templateCode] : commonId;
  // Individual mode is ready as soon as a common group was chosen, since templates without an own
  // entry inherit it. Without one, each template needs its own choice.
  const isReady = mode === "unified" ? commonId !== undefined : templates.every((it) => idOf(it) !== undefined);

  function start() {
    // With the common id "g1" and an own entry of null for template b, templates a and b give { a:
    // "g1", b: null }. The button is disabled until isReady holds, so the fallback to null does
    // not hide a missing choice.
    const each = Object.fromEntries(templates.map((template) => [template.templateCode, idOf(template) ?? null]));
    onConfirm(mode === "unified" ? (commonId ?? null) : each);
  }

  return (
    <Dialog
      open
      title={t("batchInstallTitle")}
      className="max-w-147.5"
      closeable
      closeOnOverlayClick
      onOpenChange={onClose}
    >
      <RadioGroup
        aria-label={t("batchInstallTitle")}
        className="pt-2 text-foreground"
        value={mode}
        disabled={isBusy}
        onChange={(value) => setMode(value as Mode)}
      >
        <ModePanel mode="unified" label={t("unifiedInstall")} isActive={mode === "unified"}>
          <GroupSelect
            label={t("unifiedInstall")}
            nodes={nodes}
            value={commonId}
            disabled={isBusy}
            onChange={setCommonId}
          />
        </ModePanel>
        <ModePanel mode="individual" label={t("individualInstall")} isActive={mode === "individual"}>
          <ul className="-mr-2 flex max-h-70 flex-col gap-2 overflow-y-auto pr-2">
            {templates.map((template) => (
              <li key={template.templateCode} className="flex items-center gap-3">
                <span className="min-w-0 flex-1 truncate">{template.templateName}</span>
                <GroupSelect
                  label={template.templateName}
                  nodes={nodes}
                  value={idOf(template)}
                  disabled={isBusy}
                  className="w-60 shrink-0"
                  onChange={(id) => setOwnIds({ ...ownIds, [template.templateCode]: id })}
                />
              </li>
            ))}
          </ul>
        </ModePanel>
      </RadioGroup>
      <Dialog.Footer>
        {isBusy ? (
          <p role="status" className="flex h-9 items-center gap-2 text-sm">
            <Spinner size={16} />
            {t("batchInstallDownloading", { completed: job.completed, total: job.total })}
          </p>
        ) : (
          <>
            <Button variant="outline" onClick={onClose}>
              {t("cancel")}
            </Button>
            <Button disabled={!isReady} loading={isStarting} onClick={start}>
              {t(isStarting ? "installing" : "startInstall")}
            </Button>
          </>
        )}
      </Dialog.Footer>
    </Dialog>
  );
}

interface ModePanelProps {
  mode: Mode;
  label: string;
  isActive: boolean;
  children: ReactNode;
}

/**
 * Draws one option as a framed panel. The children exist only while the option is active, so the
 * group selects of the other mode are unmounted, and their values must be held by the dialog.
 */
function ModePanel({ mode, label, isActive, children }: ModePanelProps) {
  return (
    <div className={cn("rounded-lg border text-sm", isActive && "border-primary ring-1 ring-primary")}>
      {/* Its label fills the panel, so that a press anywhere chooses it. */}
      <Radio value={mode} className={cn("flex p-4 font-medium", isActive && "pb-3")}>
        {label}
      </Radio>
      {isActive && <div className="px-4 pb-4">{children}</div>}
    </div>
  );
}
