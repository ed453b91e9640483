/*
 * Shows the form controls, each in the states that a user can meet: empty, filled, wrong,
 * disabled. The controls mostly keep their own values from defaultValue or defaultChecked, so they
 * can be tried without any wiring; the search box alone gets its value from state here. Sample
 * names matter to gallery.app.test.ts: its Tab test skips names that end in "disabled" and expects
 * a focus stop in the other samples that hold a control.
 */
import { useState } from "react";
import { Checkbox } from "../controls/Checkbox.tsx";
import { Field, FieldContent, FieldError, FieldLabel, FieldTitle } from "../controls/Field.tsx";
import { Input } from "../controls/Input.tsx";
import { InputOTP } from "../controls/InputOTP.tsx";
import { RadioGroup } from "../controls/RadioGroup.tsx";
import { SearchInput } from "../controls/SearchInput.tsx";
import { Switch } from "../controls/Switch.tsx";
import { Textarea } from "../controls/Textarea.tsx";
import { Sample, Section } from "./Section.tsx";
import { countries, longText } from "./samples.ts";
import { say } from "./say.ts";

/**
 * Inputs without a visible label carry an aria-label or a placeholder. In the two field samples
 * the ids make the link instead: "task-name" ties the label to its input, and "notify-title" names
 * the checkbox, so both must stay unique on the page.
 */
export function TextFieldSection() {
  // SearchInput is controlled: without this state its text would stay at the value passed in.
  const [search, setSearch] = useState("");
  // The placeholder of the empty input, and the aria-label of the three filled ones, where no
  // placeholder would show.
  const storeName = say("Store name", "店铺名称");
  return (
    <Section
      title="Text fields"
      note="All frames 36 high and alike. The border carries the state, the ring only shows focus."
    >
      <Sample name="input, empty">
        <Input placeholder={storeName} />
      </Sample>
      <Sample name="input, long and clearable">
        <Input aria-label={storeName} clearable defaultValue={longText()} />
      </Sample>
      <Sample name="input, error">
        <Input aria-label={storeName} error defaultValue="northpine@" suffix=".com" />
      </Sample>
      <Sample name="input, disabled">
        <Input aria-label={storeName} disabled defaultValue="Northpine" />
      </Sample>
      <Sample name="search">
        <SearchInput value={search} onChange={setSearch} />
      </Sample>
      <Sample name="one-time code">
        <InputOTP aria-label="Code" maxLength={6} groupSize={3} defaultValue="47" />
      </Sample>
      <Sample name="one-time code, error">
        <InputOTP aria-label="Code" maxLength={4} error defaultValue="4711" />
      </Sample>
      <Sample name="one-time code, disabled">
        <InputOTP aria-label="Code" maxLength={4} disabled />
      </Sample>
      <Sample name="textarea">
        <Textarea placeholder={say("What should happen?", "需要做什么？")} />
      </Sample>
      <Sample name="textarea, growing">
        <Textarea growing placeholder={say("What should happen?", "需要做什么？")} />
      </Sample>
      <Sample name="textarea with count">
        <Textarea aria-label="Task" showCount resizable={false} maxLength={500} defaultValue={longText()} />
      </Sample>
      <Sample name="field with error">
        <Field data-invalid>
          <FieldLabel htmlFor="task-name">{say("Task name", "任务名称")}</FieldLabel>
          <Input id="task-name" error />
          <FieldError errors={[{ message: say("Enter a name for the task.", "请输入任务名称。") }]} />
        </Field>
      </Sample>
      <Sample name="field, horizontal">
        <Field orientation="horizontal">
          <Checkbox aria-labelledby="notify-title" defaultChecked />
          <FieldContent>
            <FieldTitle id="notify-title">{say("Notify me", "通知我")}</FieldTitle>
            <p className="text-muted-foreground">{say("When the task has ended.", "任务结束时。")}</p>
          </FieldContent>
        </Field>
      </Sample>
    </Section>
  );
}

/**
 * Order counts within a sample: the forced colours test takes the first default switch as off and
 * the second as on. The radio groups both start at "de", so that option must be within the first
 * four countries for one group and within the first two for the other, or no radio would be
 * checked.
 */
export function ChoiceSection() {
  // Paired by position, so the names and the texts must keep the same order.
  const [off, on, disabled] = [say("Off", "关"), say("On", "开"), say("Disabled", "已禁用")];
  return (
    <Section title="Choices" note="A checkbox waits for Save; a switch acts at once.">
      <Sample name="checkbox" className="w-32 gap-3">
        <Checkbox>{off}</Checkbox>
        <Checkbox defaultChecked>{on}</Checkbox>
        <Checkbox indeterminate>{say("Some", "部分")}</Checkbox>
        <Checkbox defaultChecked disabled>
          {disabled}
        </Checkbox>
      </Sample>
      <Sample name="radio" className="w-32 gap-3">
        <RadioGroup aria-label="Country" defaultValue="de" options={countries().slice(0, 4)} />
      </Sample>
      {(["default", "sm"] as const).map((size) => (
        <Sample key={size} name={`switch, ${size}`} className="w-32 gap-3">
          <Switch size={size}>{off}</Switch>
          <Switch size={size} defaultChecked>
            {on}
          </Switch>
          <Switch size={size} disabled>
            {disabled}
          </Switch>
          <Switch size={size} defaultChecked disabled>
            {disabled}
          </Switch>
        </Sample>
      ))}
      <Sample name="radio, horizontal and disabled" className="gap-3">
        <RadioGroup
          aria-label="Country"
          disabled
          orientation="horizontal"
          defaultValue="de"
          options={countries().slice(0, 2)}
        />
      </Sample>
    </Section>
  );
}
