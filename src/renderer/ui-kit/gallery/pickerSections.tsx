import { GlobeIcon } from "@phosphor-icons/react/Globe";
import { Cascader } from "../cascader/Cascader.tsx";
import { DatePicker } from "../date/DatePicker.tsx";
import { DateRangePicker } from "../date/DateRangePicker.tsx";
import { RangeCalendar } from "../date/RangeCalendar.tsx";
import { Select } from "../select/Select.tsx";
import { TreeSelect } from "../tree-select/TreeSelect.tsx";
import { Sample, Section } from "./Section.tsx";
import { countries, regions } from "./samples.ts";
import { say } from "./say.ts";

export function SelectSection() {
  const common = { options: countries(), placeholder: say("Choose a country", "请选择国家"), "aria-label": "Country" };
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
      <Sample name="multi-select" className="-m-1 w-66 resize-x overflow-hidden p-1 pb-4">
        <Select {...common} multiple showSearch showClear defaultValue={["us", "de", "jp", "uk", "long"]} />
      </Sample>
    </Section>
  );
}

export function DateSection() {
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

export function TreeSection() {
  const common = { options: regions(), placeholder: say("Choose a region", "请选择地区"), "aria-label": "Region" };
  return (
    <Section title="Trees" note="A checked parent stands for all below it.">
      <Sample name="cascader">
        <Cascader {...common} showClear defaultValue={["europe", "de", "oakfold"]} />
      </Sample>
      <Sample name="cascader, multiple">
        <Cascader {...common} multiple showClear defaultValue={[["europe", "de"], ["america"], ["jp"]]} />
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
      <Sample name="tree select, empty and error">
        <TreeSelect {...common} error options={[]} />
      </Sample>
      <Sample name="tree select, disabled">
        <TreeSelect {...common} multiple disabled defaultValue={["america"]} />
      </Sample>
    </Section>
  );
}
