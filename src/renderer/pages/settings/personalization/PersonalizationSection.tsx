/*
 * Shows how the agent is to answer the user: custom instructions, memory, response language and
 * response style. Four separate readings feed one control each, so a failed one doesn't block the
 * others. The two response choices share ResponseChoice, while the instructions are free text with
 * a save of their own. Instructions the agent refused are kept outside the components, so they
 * outlast a visit to another page and can be sent again.
 */
import type { PersonalizationLanguage, PersonalizationStyle } from "@korvane/protocol";
import { type ChangeEvent, useId, useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { useReadyScope, useSessionScope } from "../../../shell/state/sessionScope.ts";
import { FailedState } from "../../../shell/states/FailedState.tsx";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { Field, FieldError, FieldLabel } from "../../../ui-kit/controls/Field.tsx";
import { Textarea } from "../../../ui-kit/controls/Textarea.tsx";
import { toast } from "../../../ui-kit/feedback/toast.ts";
import { ChoiceField, type ChoiceFieldProps } from "../ChoiceField.tsx";
import { type Reading, useReading } from "../useReading.ts";
import { useSavedText } from "../useSavedText.ts";
import { useStoredChoice } from "../useStoredChoice.ts";
import { AgentMemorySetting } from "./AgentMemorySetting.tsx";
import {
  readMemoryEnabled,
  readPersonalization,
  saveInstructions,
  saveResponseLanguage,
  saveResponseStyle,
} from "./agentSettings.ts";

const LONGEST_INSTRUCTIONS = 5000;

/** What the agent has refused to save, by account and company. It is longer than one would type twice. */
const refusedInstructions = new Map<string, string>();

/** Each control can be used once the agent has told what it holds, so that nothing unread is overwritten. */
export function PersonalizationSection() {
  const { t } = useTranslation("settings");
  // A string, because it serves as a React key and a Map key. Equal scopes give equal strings,
  // whereas two equal objects would count as different Map keys.
  const scopeKey = JSON.stringify(useSessionScope());
  // Nothing is asked of the agent before the scope is ready.
  const enabled = useReadyScope() !== null;
  const instructions = useReading(["instructions"], () => readPersonalization("instructions"), { enabled });
  const memory = useReading(["memory"], readMemoryEnabled, { enabled });
  const language = useReading(["response-language"], () => readPersonalization("language"), { enabled });
  const style = useReading(["response-style"], () => readPersonalization("style"), { enabled });
  const unread = [instructions, memory, language, style].filter(({ status }) => status === "failed");

  function retry(): void {
    // Readings that went well are left as they are: if only memory and style failed, two requests
    // are repeated and not four.
    for (const reading of unread) reading.retry();
  }

  return (
    <div className="flex flex-col gap-5">
      {unread.length > 0 && (
        <FailedState
          className="rounded-lg border py-5"
          title={t("failedToLoadPersonalizationSettings")}
          onRetry={retry}
        />
      )}
      <CustomInstructions key={scopeKey} scopeKey={scopeKey} reading={instructions} />
      <AgentMemorySetting reading={memory} />
      <ResponseChoice<PersonalizationLanguage>
        label={t("responseLanguage")}
        placeholder=""
        names={{ auto: t("auto"), en: t("english"), zh: t("simplifiedChinese") }}
        reading={language}
        save={saveResponseLanguage}
        failure={t("failedToSaveResponseLanguage")}
      />
      <ResponseChoice<PersonalizationStyle>
        label={t("responseStyle")}
        placeholder={t("selectAResponseStyle")}
        names={{
          concise: t("conciseReduceExplanations"),
          balance: t("balance"),
          verbose: t("provideMoreContextAndOptions"),
        }}
        reading={style}
        save={saveResponseStyle}
        failure={t("failedToSaveResponseStyle")}
      />
    </div>
  );
}

interface CustomInstructionsProps {
  /** The account and company. Another one has a field of its own. */
  scopeKey: string;
  reading: Reading<string>;
}

/**
 * Mounted anew for each scopeKey, so the state below starts from that scope's own refused text.
 */
function CustomInstructions({ scopeKey, reading: { value, update } }: CustomInstructionsProps) {
  const { t } = useTranslation("settings");
  const id = useId();
  // The map and this state are changed together. The map outlives the component and brings the
  // text back on the next visit, and the state redraws the error line.
  const [refused, setRefused] = useState(refusedInstructions.get(scopeKey));
  const { text, type, commit } = useSavedText("custom-instructions", value ?? "", save, refused);

  // Resolves with the written text after a failure too. Unlike a refused display name, it stays in
  // the field, so that nobody loses a long text to a failed save.
  async function save(written: string): Promise<string> {
    try {
      await saveInstructions(written);
      // Only an accepted save clears the refused copy. Dropping it before the await would lose the
      // text if the page closed and the save then failed.
      refusedInstructions.delete(scopeKey);
      setRefused(undefined);
      // The reading has to follow, or its value would still be the text from before the save.
      update(written);
    } catch {
      refusedInstructions.set(scopeKey, written);
      setRefused(written);
      toast.error(t("failedToSaveCustomInstructions"));
    }
    return written;
  }

  function onChange({ target }: ChangeEvent<HTMLTextAreaElement>): void {
    // New typing replaces the refused text, so the copy and its error line go at the first
    // keystroke. The next commit decides afresh.
    refusedInstructions.delete(scopeKey);
    setRefused(undefined);
    type(target.value);
    // maxLength holds the text at 5000, so the notice comes on reaching the limit and not on
    // passing it.
    if (target.value.length === LONGEST_INSTRUCTIONS) toast.error(t("characterLimitReached50005000"));
  }

  // The field is disabled only while no value has been read; an empty text counts as read. Retry
  // runs the same commit as leaving the field.
  return (
    <Field>
      <FieldLabel htmlFor={id}>{t("customInstructions")}</FieldLabel>
      <Textarea
        id={id}
        rows={4}
        resizable={false}
        maxLength={LONGEST_INSTRUCTIONS}
        placeholder={t("tellAgentAboutYourBackgroundAndPreferencesRoleIndustryPreferredLanguageResponseStyle")}
        value={text}
        disabled={value === undefined}
        onChange={onChange}
        onBlur={commit}
      />
      {refused !== undefined && (
        <FieldError className="flex items-center justify-between gap-2">
          <span className="min-w-0">{t("failedToSaveCustomInstructions")}</span>
          <Button size="sm" variant="outline" className="shrink-0" onClick={commit}>
            {t("retry")}
          </Button>
        </FieldError>
      )}
    </Field>
  );
}

interface ResponseChoiceProps<Choice extends string>
  extends Pick<ChoiceFieldProps<Choice>, "label" | "names" | "placeholder"> {
  /**
   * Wider than Choice: what the agent holds is plain text and isn't narrowed to the offered names.
   */
  reading: Reading<string>;
  save(choice: Choice): Promise<string>;
  failure: string;
}

/**
 * What isn't taken out here goes on to ChoiceField unchanged. The failure text arrives translated,
 * so the same component serves language and style.
 */
function ResponseChoice<Choice extends string>({ reading, save, failure, ...field }: ResponseChoiceProps<Choice>) {
  const { isDisabled, choose } = useStoredChoice(reading);
  return (
    <ChoiceField
      {...field}
      value={reading.value}
      disabled={isDisabled}
      onChoose={(choice) =>
        choose(
          choice,
          () => save(choice),
          () => toast.error(failure),
        )
      }
    />
  );
}
