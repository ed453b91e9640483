/*
 * Renders the gallery's samples of selects, date pickers and tree pickers, from options built in
 * the samples module. The pickers get at most a `defaultValue`, so each keeps its own choice and
 * the sections hold no selection state. Props shared within a section are collected in one object
 * and spread first, which lets a sample replace any of them after it. The sample names are more
 * than captions, as the select benchmark looks two of them up.
 */
import { GlobeIcon } from "@phosphor-icons/react/Globe";
import { Cascader } from "../cascader/Cascader.tsx";
import { Field, FieldLabel } from "../controls/Field.tsx";
import { DatePicker } from "../date/DatePicker.tsx";
import { DateRangePicker } from "../date/DateRangePicker.tsx";
import { RangeCalendar } from "../date/RangeCalendar.tsx";
import { useDelayedFlag } from "../feedback/useDelayedFlag.ts";
import { Select } from "../select/Select.tsx";
import { TreeSelect } from "../tree-select/TreeSelect.tsx";
import { Sample, Section } from "./Section.tsx";
import { countries, regions, stores } from "./samples.ts";
import { say } from "./say.ts";

/**
 * The benchmark depends on this section: it hides those whose `aria-label` is not Select, and
 * finds its lists by the sample names "multi-select of 20" and "multi-select of 1000". Renaming
 * these, or changing the counts, leaves it waiting for elements that do not exist.
 */
export function SelectSection() {
  // Spread before the other props in each sample that uses it. The order matters for the sample
  // without options, where the later `options={[]}` has to replace the countries.
  const common = { options: countries(), placeholder: say("Choose a country", "请选择国家"), "aria-label": "Country" };
  // The default values must match option values: "long" is the country entry with the sentence as
  // its label, and "s499" is labelled Store 500, halfway down the thousand. The last sample can be
  // resized and starts with five choices, the long one among them, to show how they fit as the
  // width changes.
  return (
    <Section title="Select" note="Highlight is grey, the choice carries a check. Drag the corner of the last one.">
      <Sample name="select, empty">
        <Select {...common} />
      </Sample>
      <Sample name="select, search and clear">
        <Select {...common} showSearch showClear defaultValue="de" prefix={<GlobeIcon size={16} />} />
      </Sample>
      <Sample name="select, long and error">
        <Select {...common} error label={say("Rule", "规则")} defaultValue="long" />
      </Sample>
      <Sample name="select, disabled">
        <Select {...common} disabled defaultValue="jp" />
      </Sample>
      <Sample name="multi-select, no options">
        <Select {...common} multiple options={[]} />
      </Sample>
      <Sample name="multi-select, disabled">
        <Select {...common} multiple disabled defaultValue={["de", "jp"]} />
      </Sample>
      {[20, 1000].map((count) => (
        <Sample key={count} name={`multi-select of ${count}`}>
          <Select multiple aria-label="Stores" options={stores(count)} />
        </Sample>
      ))}
      <Sample name="select, search in 1000">
        <Select showSearch aria-label="Store" options={stores(1000)} defaultValue="s499" />
      </Sample>
      <Sample name="multi-select" className="-m-1 w-66 resize-x overflow-hidden p-1 pb-4">
        <Select {...common} multiple showSearch showClear defaultValue={["us", "de", "jp", "uk", "long"]} />
      </Sample>
    </Section>
  );
}

export function DateSection() {
  // Months count from zero in `Date`, so this runs from 5 to 14 January 2027 in local time. The
  // single picker takes the end as its value and the start as its minimum, and the calendar's
  // maximum, month 1, is 19 February.
  const range = { start: new Date(2027, 0, 5), end: new Date(2027, 0, 14) };
  return (
    <Section title="Dates" note="Weeks start on Sunday. Two clicks make a range, in either order.">
      <Sample name="date">
        <DatePicker allowClear defaultValue={range.end} minDate={range.start} />
      </Sample>
      <Sample name="date, disabled">
        <DatePicker disabled />
      </Sample>
      <Sample name="date range">
        <DateRangePicker allowClear defaultValue={range} />
      </Sample>
      <Sample name="date range, empty and error">
        <DateRangePicker error />
      </Sample>
      <Sample name="range calendar" className="w-auto">
        <RangeCalendar className="rounded-lg border" defaultValue={range} maxDate={new Date(2027, 1, 19)} />
      </Sample>
    </Section>
  );
}

/**
 * Each `htmlFor` repeats the `id` of its picker, and that pair is the whole link between them. The
 * ids must stay unique in the page, since a label leads to the first element that has its id. No
 * `aria-label` is given here, unlike in the sections above.
 */
export function LabelSection() {
  return (
    <Section title="Labelled pickers" note="A label names its picker, and a click on it leads there.">
      <Sample name="labelled multi-select">
        <Field>
          <FieldLabel htmlFor="markets">{say("Markets", "市场")}</FieldLabel>
          <Select id="markets" multiple options={countries()} defaultValue={["de"]} />
        </Field>
      </Sample>
      <Sample name="labelled tree select">
        <Field>
          <FieldLabel htmlFor="stores">{say("Stores", "店铺")}</FieldLabel>
          <TreeSelect id="stores" showSearch options={regions()} />
        </Field>
      </Sample>
      <Sample name="labelled date range">
        <Field>
          <FieldLabel htmlFor="period">{say("Period", "时间段")}</FieldLabel>
          <DateRangePicker id="period" />
        </Field>
      </Sample>
    </Section>
  );
}

export function TreeSection() {
  // Both kinds of picker share these options but name a choice differently. A cascader takes the
  // path from the root, such as ["europe", "de", "oakfold"], while a tree select takes the bare
  // value, such as "fr".
  const common = { options: regions(), placeholder: say("Choose a region", "请选择地区"), "aria-label": "Region" };
  // While this is false, the sample with late options has an empty list but already the default
  // "fr", so it shows a value whose label arrives afterwards.
  const hasLoaded = useDelayedFlag(true, 300);
  // The path ["america"] stops at a parent and so stands for both countries below it. The
  // three-level sample goes the other way and lists the four leaves of Europe one by one,
  // including the disabled Italy. The multiple tree select picks one of two children under both
  // Germany and America, which leaves those parents partly chosen.
  return (
    <Section title="Trees" note="A checked parent stands for all below it.">
      <Sample name="cascader">
        <Cascader {...common} showClear defaultValue={["europe", "de", "oakfold"]} />
      </Sample>
      <Sample name="cascader, multiple">
        <Cascader {...common} multiple showClear defaultValue={[["europe", "de"], ["america"], ["jp"]]} />
      </Sample>
      <Sample name="cascader, three levels">
        <Cascader
          {...common}
          multiple
          defaultValue={[
            ["europe", "de", "oakfold"],
            ["europe", "de", "lumen"],
            ["europe", "fr"],
            ["europe", "it"],
          ]}
        />
      </Sample>
      <Sample name="cascader, empty and error">
        <Cascader {...common} error options={[]} />
      </Sample>
      <Sample name="cascader, disabled">
        <Cascader {...common} disabled defaultValue={["jp"]} />
      </Sample>
      <Sample name="tree select">
        <TreeSelect {...common} defaultValue="fr" />
      </Sample>
      <Sample name="tree select, multiple">
        <TreeSelect {...common} multiple showSearch defaultValue={["lumen", "fr", "us", "jp"]} />
      </Sample>
      <Sample name="tree select, late options">
        <TreeSelect {...common} options={hasLoaded ? common.options : []} defaultValue="fr" />
      </Sample>
      <Sample name="tree select, empty and error">
        <TreeSelect {...common} error options={[]} />
      </Sample>
      <Sample name="tree select, disabled">
        <TreeSelect {...common} multiple disabled defaultValue={["america"]} />
      </Sample>
    </Section>
  );
}
