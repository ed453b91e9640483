/*
 * Picks one or several campaigns once an ads account is known. The search text goes to the loader
 * and also filters the options that come back, while the choice is read from the entry alone and
 * stays visible when a search no longer returns it. Ids and names are stored as two parallel
 * lists, which `setChosen` writes together. With several choices allowed the trigger shows the
 * first as a tag with a counter for the rest; otherwise it shows a plain text.
 */
import { useState } from "react";
import { cn } from "../../../ui-kit/cn.ts";
import { Badge } from "../../../ui-kit/display/Badge.tsx";
import { Tooltip } from "../../../ui-kit/overlays/Tooltip.tsx";
import { ClearButton } from "../../../ui-kit/picker/ClearButton.tsx";
import { NoOptions } from "../../../ui-kit/picker/NoOptions.tsx";
import { Picker, PickerTrigger } from "../../../ui-kit/picker/Picker.tsx";
import { Tag, TagCounter } from "../../../ui-kit/picker/Tag.tsx";
import type { FieldControlProps } from "../form/FieldEntry.ts";
import { asList } from "../form/fieldValues.ts";
import { ChoiceTrigger, matchesSearch, OptionList, OptionRow, OptionsPopup } from "../form/optionParts.tsx";
import { OptionSearch } from "./OptionSearch.tsx";
import { OptionsFailure } from "./OptionsFailure.tsx";
import type { PickerOption } from "./PickerOption.ts";
import { useFieldOptionGroups } from "./useFieldOptionGroups.ts";

const NO_MATCH = "暂无匹配广告活动";
const LOADING = "正在加载广告活动";
const FAILED = "广告活动加载失败，请稍后重试";
/**
 * A type that isn't listed here still gets its badge, only without these colours.
 */
const TYPE_COLORS: Record<string, string> = {
  SP: "bg-tag-blue text-tag-blue-strong",
  SB: "bg-tag-purple text-tag-purple-strong",
  SD: "bg-tag-green text-tag-green-strong",
};

/** Picks campaigns of the chosen ads account. Their names are kept with the choice, which so outlives any search. */
export function CampaignField(props: FieldControlProps & { dependencyValue: string | undefined }) {
  const { id, field, entry, dependencyValue: accountId, onChange } = props;
  const multiple = field.type === "multiSelect";
  const [open, setOpen] = useState(false);
  const [search, setSearch] = useState("");
  const { optionGroups, status, retry } = useFieldOptionGroups(field, accountId, search);
  const options = optionGroups.flatMap((group) => group.options);
  // The loaded options are filtered once more, so that a row which doesn't fit the current text
  // isn't shown, whatever the loader returned.
  const found = options.filter(({ label }) => matchesSearch(label, search));
  const names = asList(entry.promptValue);
  // Names belong to ids by position, and an id without a name is shown as itself: ids ["1", "2"]
  // with names ["A"] give the labels "A" and "2".
  const chosen = asList(entry.value).map((value, index) => ({ value, label: names[index] ?? value }));
  const isChosen = ({ value }: PickerOption) => chosen.some((it) => it.value === value);
  // The text is undefined only when options were loaded. The trigger then falls back to the
  // field's placeholder, and an empty popup to the text for no match.
  const state = {
    loading: LOADING,
    retrying: LOADING,
    failed: FAILED,
    loaded: options.length === 0 ? NO_MATCH : undefined,
  }[status];
  // Only a load before any use disables the picker. Without the checks on the search and the open
  // popup, typing a text that starts a new load could disable the picker under the user's hands.
  const isFirstLoad = status === "loading" && options.length === 0 && !search && !open;

  function setChosen(next: PickerOption[]): void {
    // Both lists are made from the same array, which keeps the positions in step. A single choice
    // is stored as a list of one as well.
    onChange({ value: next.map(({ value }) => value), promptValue: next.map(({ label }) => label) });
  }

  function choose(option: PickerOption): void {
    // With A and B chosen, a click on A leaves [B] and a click on C gives [A, B, C]. In single
    // mode the list starts empty, so C replaces A, and clicking the chosen campaign again keeps
    // it.
    const others = multiple ? chosen.filter(({ value }) => value !== option.value) : [];
    setChosen(multiple && isChosen(option) ? others : [...others, option]);
    // The popup stays open for further choices in multiple mode and closes after a single one.
    setOpen(multiple);
  }

  const popup = (
    <OptionsPopup label={field.label}>
      <OptionSearch placeholder="广告活动名称" clearLabel="Clear campaign search" value={search} onChange={setSearch} />
      {found.length === 0 ? (
        <NoOptions>{state ?? NO_MATCH}</NoOptions>
      ) : (
        <OptionList label={field.label} aria-multiselectable={multiple} className="max-h-60">
          {found.map((option) => (
            <OptionRow
              key={option.value}
              aria-label={multiple ? `选择广告活动 ${option.label}` : undefined}
              title={`${option.campaignType} · ${option.value}`}
              selected={isChosen(option)}
              onClick={() => choose(option)}
            >
              <Badge className={cn("min-w-8 justify-center", TYPE_COLORS[option.campaignType ?? ""])}>
                {option.campaignType}
              </Badge>
              <span className="truncate">{option.label}</span>
            </OptionRow>
          ))}
        </OptionList>
      )}
    </OptionsPopup>
  );

  // Three campaigns show as one tag and a counter of 2. Removing the tag stores `further`, so the
  // second campaign moves up to be the next tag.
  const [first, ...further] = chosen;
  // Campaigns belong to an account, so the picker stays disabled without one, and the placeholder
  // asks for the account first.
  const picker = (
    <Picker open={open} onOpenChange={setOpen} disabled={!accountId || isFirstLoad} popup={popup}>
      {multiple && first ? (
        <>
          <PickerTrigger id={id} className="pr-9 pl-1.5">
            <Tooltip content={chosen.map(({ value, label }) => <div key={value}>{label}</div>)}>
              <span className="flex min-w-0 gap-1">
                <Tag removeLabel={`移除广告活动 ${first.label}`} onRemove={() => setChosen(further)}>
                  {first.label}
                </Tag>
                {further.length > 0 && <TagCounter count={further.length} />}
              </span>
            </Tooltip>
          </PickerTrigger>
          <ClearButton label="清空广告活动" onClear={() => setChosen([])} />
        </>
      ) : (
        <ChoiceTrigger
          id={id}
          text={first?.label}
          placeholder={accountId ? (state ?? field.placeholder ?? "请选择广告活动") : "请先选择广告账号"}
        />
      )}
    </Picker>
  );
  return (
    <>
      {picker}
      <OptionsFailure status={status} onRetry={retry} />
    </>
  );
}
