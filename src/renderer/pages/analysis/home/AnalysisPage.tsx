/*
 * Shows the analysis home as two tabs, an overview and a template gallery, and drives what can be
 * brought in from them. A press in a tab stores a step, and the step decides which dialog is
 * drawn; a dialog either replaces the step with the next one or clears it. The link route goes
 * from the link step to the import step and ends in importBoard, while templates go to
 * startTemplatesInstall. Work that ends late clears the step through finish, which compares
 * objects, so a step must be handed on as the same object and not as a copy.
 */
import type { BoardTemplate } from "@korvane/protocol";
import { useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { rereadQueries } from "../../../shell/operations/queryClient.ts";
import { useLastingState } from "../../../shell/state/lastingState.tsx";
import { trackTelemetryEvent } from "../../../telemetry/trackTelemetryEvent.ts";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import { Tabs, TabsContent, TabsList, TabsTrigger } from "../../../ui-kit/navigation/Tabs.tsx";
import { fromHere } from "../../../workbench/open/fromHere.ts";
import { BatchInstallDialog } from "../install/BatchInstallDialog.tsx";
import { BatchInstallProgressCard } from "../install/BatchInstallProgressCard.tsx";
import { TemplateGroupChooserDialog } from "../install/TemplateGroupChooserDialog.tsx";
import {
  showInstallFailure,
  startTemplatesInstall,
  type TemplateInstallSource,
  useTemplateInstalls,
} from "../install/templateInstalls.ts";
import { analysisQueryKeys, useDashboardTree } from "../service/analysisQueries.ts";
import { positionsIn } from "../service/boardTree.ts";
import { dashboardInstallClient } from "../service/dashboardClients.ts";
import { openAnalysisBoard } from "../service/openAnalysisBoard.ts";
import { DashboardTemplatePreviewDialog } from "../templates/DashboardTemplatePreviewDialog.tsx";
import { TemplateCenterGallery } from "../templates/TemplateCenterGallery.tsx";
import { AnalysisOverview } from "./AnalysisOverview.tsx";
import type { SharedBoard } from "./boardShareLink.ts";
import { LinkImportDialog } from "./LinkImportDialog.tsx";

/**
 * The tag in "is" picks the dialog, and the other fields are what that dialog needs. Having one
 * value instead of a flag per dialog is what keeps two from being open together.
 */
type Step =
  | { is: "preview"; template: BoardTemplate }
  | { is: "template"; template: BoardTemplate; source: TemplateInstallSource }
  | { is: "templates"; templates: BoardTemplate[] }
  | { is: "link" }
  | ImportStep;

/**
 * Has a name of its own because importBoard takes this step whole: it reads the board from it and
 * later hands the same object to finish.
 */
interface ImportStep {
  is: "import";
  board: SharedBoard;
  defaultName: string;
}

/** The home of the analysis boards. At most one dialog is open, the next step of what the user is about to bring in. */
export function AnalysisPage() {
  const { t } = useTranslation("analysis");
  const { job } = useTemplateInstalls();
  const nodes = useDashboardTree().data?.tree.nodes ?? [];
  const [tab, setTab] = useState("overview");
  // Undefined means that no dialog is open. Unlike the tab, which is plain component state, the
  // step is held by useLastingState under its own key.
  const [step, setStep] = useLastingState<Step | undefined>("analysis-step", undefined);
  /** The open dialog's board. It stays so until the dialog is gone: a further press would make another one. */
  const [isMaking, setMaking] = useState(false);
  // Clears whatever step is there, so it suits a press by the user. Work that was awaited uses
  // finish instead.
  const close = () => setStep(undefined);
  /** For work that may end when the user has gone on to something else. */
  const finish = (done: Step) => setStep((current) => (current === done ? undefined : current));
  const preview = (template: BoardTemplate) => setStep({ is: "preview", template });
  // Takes the source first and returns the handler for a template. The source travels in the step
  // until startTemplatesInstall gets it, so the three entries "overview", "template_center" and
  // "preview" stay distinguishable.
  const installFrom = (source: TemplateInstallSource) => (template: BoardTemplate) =>
    setStep({ is: "template", template, source });

  // Chooses between asking and installing at once. An empty selection does nothing. If the tree
  // has a node that can have children, the batch dialog asks for the target; otherwise there is no
  // group to choose and the install starts with a null target, under the first template's name.
  function installSelected(templates: BoardTemplate[]) {
    const [first] = templates;
    if (!first) return;
    const hasGroups = positionsIn(nodes).some(({ node }) => node.canHaveChildren);
    if (hasGroups) setStep({ is: "templates", templates });
    else void startTemplatesInstall({ templates, name: first.templateName, target: null });
  }

  // Installs the shared board under the chosen name, then reports it, rereads the tree, opens the
  // board and clears the step. On failure finish is not reached, so the dialog stays open and the
  // user can try again.
  async function importBoard(pending: ImportStep, name: string, parentNodeId: string | null) {
    // Called before the first await, while the user is still where the press was made. The
    // function it returns is called after the install, when the board is opened.
    const getOptions = fromHere();
    setMaking(true);
    try {
      // Thrown inside the try, so a missing group takes the same way as a failed request: the
      // failure is shown and isMaking is reset.
      if (parentNodeId === null) throw new Error("A link import requires one target group");
      // The spread supplies the owner and file of the shared board; the name comes from the dialog
      // and not from the link.
      const made = await dashboardInstallClient.installDashboard({ ...pending.board, name, parentNodeId });
      toast.success(t("installedSuccess"));
      const source = { import_source_type: "share_link", import_mode: "new" } as const;
      trackTelemetryEvent("dashboard_imported", { dashboard_id: made.nodeId, ...source });
      // Not awaited: opening the new board need not wait for the tree to be read again.
      void rereadQueries(analysisQueryKeys.tree);
      openAnalysisBoard(made, getOptions());
      // Compares with the step this import began with. If the user has closed the dialog and
      // opened another one meanwhile, that one stays.
      finish(pending);
    } catch (error) {
      showInstallFailure(error);
    } finally {
      // Runs after success and failure alike, so that the confirm button is released for another
      // attempt.
      setMaking(false);
    }
  }

  // Maps the current step to its dialog. The handlers close over the step of this render, which is
  // the object that finish later compares. Without a step the tag is undefined and the default
  // case draws nothing.
  function dialog() {
    switch (step?.is) {
      case "preview":
        return (
          <DashboardTemplatePreviewDialog template={step.template} onClose={close} onInstall={installFrom("preview")} />
        );
      case "template": {
        const { template, source } = step;
        return (
          <TemplateGroupChooserDialog
            defaultName={template.templateName}
            isInstalling={isMaking}
            onConfirm={async (name, target) => {
              setMaking(true);
              await startTemplatesInstall({ templates: [template], name, target, source });
              // Has to get the step itself, not a rebuilt object with the same template, or the
              // comparison in finish would fail and the dialog would stay.
              finish(step);
              setMaking(false);
            }}
            onClose={close}
          />
        );
      }
      case "templates": {
        const { templates } = step;
        const name = templates[0]?.templateName ?? t("batchInstallName");
        // Confirming does not clear the step. The dialog remains to show the progress, and finish
        // runs as onCompleted; if the user has closed it and gone on to a link import by then,
        // that step is left alone.
        return (
          <BatchInstallDialog
            templates={templates}
            onConfirm={(target) => startTemplatesInstall({ templates, name, target, onCompleted: () => finish(step) })}
            onClose={close}
          />
        );
      }
      case "link":
        return (
          <LinkImportDialog
            onFound={(board, defaultName) => setStep({ is: "import", board, defaultName })}
            onClose={close}
          />
        );
      case "import":
        return (
          <TemplateGroupChooserDialog
            defaultName={step.defaultName}
            isInstalling={isMaking}
            onConfirm={(name, target) => importBoard(step, name, target)}
            onClose={close}
          />
        );
      default:
        return null;
    }
  }

  return (
    <div data-slot="analysis-page" className="h-full">
      <Tabs value={tab} onValueChange={setTab} className="h-full">
        <div className="page-x flex shrink-0 justify-center pt-5 pb-4">
          <TabsList className="w-auto">
            <TabsTrigger value="overview">{t("tabOverview")}</TabsTrigger>
            <TabsTrigger value="templates">{t("tabTemplates")}</TabsTrigger>
          </TabsList>
        </div>
        <TabsContent value="overview" className="page-x min-h-0 flex-1 overflow-y-auto pb-6">
          <AnalysisOverview
            onImport={() => setStep({ is: "link" })}
            onShowTemplates={() => setTab("templates")}
            onPreview={preview}
            onInstall={installFrom("overview")}
          />
        </TabsContent>
        <TabsContent value="templates" className="page-x min-h-0 flex-1 scroll-pb-18 overflow-y-auto pb-6">
          <TemplateCenterGallery
            onPreview={preview}
            onInstall={installFrom("template_center")}
            onInstallSelected={installSelected}
          />
        </TabsContent>
      </Tabs>
      {dialog()}
      {job && <BatchInstallProgressCard job={job} />}
    </div>
  );
}
