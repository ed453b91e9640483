import { type CronSessionPolicy, cronToSchedule, scheduleToCron, type TaskSchedule } from "@korvane/protocol";
import { type ReactNode, useEffect, useRef, useState } from "react";
import { useChatTransport } from "../../../chat/runtime/ChatProvider.tsx";
import type { ChatSendPayload } from "../../../chat/runtime/requests/ChatSendPayload.ts";
import { ChatComposer } from "../../../chat/ui/composer/ChatComposer.tsx";
import type { ChatComposerHandle, RightActionsContext } from "../../../chat/ui/composer/ChatComposerProps.ts";
import { desktopComposerFiles } from "../../../chat/ui/composer/desktopComposerFiles.ts";
import { ModelPicker } from "../../../chat/ui/composer/models/ModelPicker.tsx";
import { useTexts, useTranslation } from "../../../i18n/useTranslation.ts";
import { useLastingState } from "../../../shell/state/lastingState.tsx";
import { cn } from "../../../ui-kit/cn.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { Input } from "../../../ui-kit/controls/Input.tsx";
import { isFieldInUse } from "../../../ui-kit/fieldInUse.ts";
import { Dialog } from "../../../ui-kit/overlays/Dialog.tsx";
import { useLatest } from "../../../ui-kit/useLatest.ts";
import {
  EMPTY_REQUEST,
  hasRequestContent,
  type TaskRequest,
  toComposerPayload,
  toTaskRequest,
} from "../model/TaskRequest.ts";
import { scheduleTexts } from "../scheduleTexts.ts";
import type { ScheduledTaskDetail, ScheduledTaskForm } from "../service/ScheduledTask.ts";
import type { TaskTemplate } from "../service/scheduleService.ts";
import { ScheduleButton } from "./ScheduleButton.tsx";
import { SessionModeButton } from "./SessionModeButton.tsx";
import { TaskTemplatePicker } from "./TaskTemplatePicker.tsx";
import { useTaskModel } from "./useTaskModel.ts";

export interface TaskFormProps {
  /** Null for a new one. */
  task: ScheduledTaskDetail | null;
  view: "form" | "templates";
  isSubmitting: boolean;
  onViewChange(view: "form" | "templates"): void;
  onFirstEdit?(): void;
  onClose(): void;
  onSave(form: ScheduledTaskForm): void;
}

interface Draft {
  name: string;
  /** What is saved. It may say more than a schedule can. */
  cron: string | null;
  schedule: TaskSchedule | null;
  /** Typed as the time of day or the interval, and neither. Nothing is saved before that is put right. */
  unreadable?: string;
  sessionPolicy: CronSessionPolicy;
  /** What the composer began with. */
  request: TaskRequest;
  /** What the user has made of it. */
  written: ChatSendPayload | null;
  hasContent: boolean;
}

const FIRST_SCHEDULE: TaskSchedule = { type: "daily", time: "08:00" };

const NEW_DRAFT: Draft = {
  name: "",
  cron: scheduleToCron(FIRST_SCHEDULE),
  schedule: FIRST_SCHEDULE,
  unreadable: undefined,
  sessionPolicy: "new_session_per_run",
  request: EMPTY_REQUEST,
  written: null,
  hasContent: false,
};

export function TaskForm(props: TaskFormProps) {
  const { task, view, isSubmitting, onViewChange, onFirstEdit, onClose, onSave } = props;
  const { t } = useTranslation("schedule");
  const texts = useTexts(scheduleTexts);
  const transport = useChatTransport();
  const nameField = useRef<HTMLInputElement>(null);
  const composer = useRef<ChatComposerHandle>(null);
  // Each version of a task has a form of its own.
  const draftName = `task-draft:${task?.id}:${task?.updatedAt}`;
  const [draft, setDraft] = useLastingState(draftName, () => (task ? draftOf(task) : NEW_DRAFT));
  const latestDraft = useLatest(draft);
  const [isPlanning, setPlanning] = useState(false);
  const [restored] = useState(() => draft.written ?? toComposerPayload(draft.request));
  const model = useTaskModel(
    `${draftName}:model`,
    task?.modelRef ? { modelRef: task.modelRef, displayName: task.modelDisplayName ?? undefined } : null,
  );
  const { project } = (draft.written ?? draft.request).data;
  const { schedule, unreadable } = draft;
  const isReady = draft.name.trim() !== "" && draft.hasContent && model.selected !== null && unreadable === undefined;
  const canSave = isReady && model.check === "passed" && !isSubmitting;

  // Whoever was in one of the fields when the agent restarted goes on there.
  useEffect(() => {
    if (!isFieldInUse()) nameField.current?.focus();
  }, []);

  function edit(changes: Partial<Draft>): void {
    setDraft((now) => ({ ...now, ...changes }));
    onFirstEdit?.();
  }

  function fillFrom({ name, query }: TaskTemplate): void {
    const request = { ...EMPTY_REQUEST, input: query };
    composer.current?.restorePayload(toComposerPayload(request));
    edit({ ...NEW_DRAFT, name, request, hasContent: hasRequestContent(request) });
    onViewChange("form");
  }

  async function save(): Promise<void> {
    const { selected } = model;
    if (!canSave || !selected || !(await model.validate(selected)) || !composer.current) return;
    const payload = composer.current.getPayload();
    const { name, cron, sessionPolicy, request } = latestDraft.current;
    const { modelRef, displayName: modelDisplayName = null } = selected;
    console.debug("[TaskEditorDialog] payload");
    onSave({ name, cron, sessionPolicy, modelRef, modelDisplayName, request: toTaskRequest(payload, request) });
  }

  const drawModelPicker = ({ composerRef, toolbarRef }: RightActionsContext): ReactNode => (
    <ModelPicker
      compact
      triggerVariant="text"
      models={model.models ?? []}
      value={model.selected?.modelRef}
      valueDisplayName={model.selected?.displayName}
      invalid={model.check === "failed"}
      disabled={model.check === "running"}
      onOpen={model.load}
      onChange={(chosen) => {
        onFirstEdit?.();
        model.select(chosen);
      }}
      popupLayout={{ anchorRef: toolbarRef, widthRef: composerRef, side: "top", align: "end", sideOffset: 4 }}
    />
  );

  return (
    <>
      {view === "templates" && (
        <TaskTemplatePicker onBack={() => onViewChange("form")} onChoose={fillFrom} onCancel={onClose} />
      )}
      <div className={cn("flex flex-col gap-3 p-6", view === "templates" && "hidden")}>
        {/* The form closes once it is saved: what could still be typed meanwhile would be lost. */}
        <div className="flex items-center gap-2 pr-8">
          <div inert={isSubmitting} className="contents">
            <Input
              ref={nameField}
              aria-label={t("taskNamePlaceholder")}
              placeholder={t("taskNamePlaceholder")}
              value={draft.name}
              onChange={({ target }) => edit({ name: target.value })}
            />
            <Button variant="outline" onClick={() => onViewChange("templates")}>
              {t("useTemplate")}
            </Button>
          </div>
          <Dialog.Close className="top-8" />
        </div>
        <div inert={isSubmitting}>
          <ChatComposer
            ref={composer}
            variant="form"
            {...desktopComposerFiles}
            placeholder={t("editorSuggestion")}
            canSend={false}
            onSend={() => {}}
            fetchSkills={() => transport.getSkillList()}
            initialProject={project ? { path: project.projectPath, name: project.projectName } : null}
            restoreDraft={restored}
            onDraftChange={(written) =>
              written && edit({ written, hasContent: hasRequestContent(toTaskRequest(written, draft.request)) })
            }
            leftActions={
              <>
                <ScheduleButton
                  cron={draft.cron}
                  schedule={schedule}
                  onChange={(next, left) => edit({ schedule: next, cron: scheduleToCron(next), unreadable: left })}
                  onOpenChange={setPlanning}
                  unreadable={unreadable}
                  onUnreadable={(text) => edit({ unreadable: text })}
                />
                <SessionModeButton policy={draft.sessionPolicy} onChange={(sessionPolicy) => edit({ sessionPolicy })} />
              </>
            }
            rightActions={drawModelPicker}
          />
          {model.models?.length === 0 && <p className="text-muted-foreground text-sm">{t("noModelsAvailable")}</p>}
          {unreadable !== undefined && !isPlanning && (
            <p role="alert" className="text-destructive text-sm">
              {schedule?.type === "interval"
                ? t("intervalHoursRangeError")
                : texts("unreadableTime", { text: unreadable })}
            </p>
          )}
          {model.check === "failed" && (
            <p role="alert" className="text-destructive text-sm">
              {t("modelUnavailable")}
            </p>
          )}
        </div>
        <Dialog.Footer className="mt-1">
          <Button variant="outline" onClick={onClose}>
            {t("cancel")}
          </Button>
          <Button
            loading={isSubmitting || model.check === "running"}
            disabled={!isReady || model.check === "failed"}
            onClick={save}
          >
            {t(isSubmitting ? "saving" : "save")}
          </Button>
        </Dialog.Footer>
      </div>
    </>
  );
}

function draftOf({ name, cron, sessionPolicy, request }: ScheduledTaskDetail): Draft {
  const schedule = cronToSchedule(cron);
  return { name, cron, schedule, sessionPolicy, request, written: null, hasContent: hasRequestContent(request) };
}
