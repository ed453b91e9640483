/*
 * Lets the user pick one ads account or store from groups that are loaded for the field and its
 * dependency. The search text filters the loaded groups here and isn't sent to the loader. A
 * choice writes the id and the name together, and the trigger shows the stored name, so it doesn't
 * need the option list to do so. While options load the picker is disabled, and a failed load is
 * reported both in the popup and below the picker, with a button to try again.
 */
import { FactoryIcon } from "@phosphor-icons/react/Factory";
import { ShoppingBagIcon } from "@phosphor-icons/react/ShoppingBag";
import { StorefrontIcon } from "@phosphor-icons/react/Storefront";
import { TiktokLogoIcon } from "@phosphor-icons/react/TiktokLogo";
import { type ReactNode, useState } from "react";
import { useIsAdministrator } from "../../../shell/access/useIsAdministrator.ts";
import { NoOptions } from "../../../ui-kit/picker/NoOptions.tsx";
import { Picker } from "../../../ui-kit/picker/Picker.tsx";
import type { FieldControlProps } from "../form/FieldEntry.ts";
import { asText } from "../form/fieldValues.ts";
import { ChoiceTrigger, matchesSearch, OptionList, OptionRow, OptionsPopup } from "../form/optionParts.tsx";
import { OptionSearch } from "./OptionSearch.tsx";
import { OptionsFailure } from "./OptionsFailure.tsx";
import type { PickerOption } from "./PickerOption.ts";
import { useFieldOptionGroups } from "./useFieldOptionGroups.ts";

const ADS_TEXTS = {
  loading: "正在加载广告账号",
  search: "广告账号名称",
  none: "尚未被授权账号",
  noMatch: "暂无匹配广告账号",
  failed: "广告账号加载失败，请稍后重试。",
};
const STORE_TEXTS = {
  loading: "正在加载店铺",
  search: "店铺名称",
  none: "尚未被授权店铺",
  noMatch: "暂无匹配店铺",
  failed: "店铺加载失败，请稍后重试。",
};

/** Picks an ads account or a store. The field holds its id, and the prompt gets its name. */
export function AccountField(props: FieldControlProps & { dependencyValue: string | undefined }) {
  const { id, field, entry, dependencyValue, onChange } = props;
  const { optionGroups, status, retry } = useFieldOptionGroups(field, dependencyValue);
  // Any resolver other than "adsAccounts", and a field without a data source, gets the store
  // wording.
  const texts = field.dataSource?.resolver === "adsAccounts" ? ADS_TEXTS : STORE_TEXTS;
  const advice = useIsAdministrator() ? "请到企业管理后台进行账号授权。" : "请联系管理员为你授权。";
  // A failed load must not read as missing access, so the advice on authorization is added only
  // when the load didn't fail.
  const noAccounts = status === "failed" ? texts.failed : `${texts.none}，${advice}`;
  const isLoading = status === "loading" || status === "retrying";
  const [open, setOpen] = useState(false);
  const [search, setSearch] = useState("");
  // A group without a match is dropped together with its heading. The popup then tells two empty
  // cases apart: groups exist but `found` is empty means no match, while no groups at all means no
  // accounts or a failure.
  const found = optionGroups
    .map(({ label, options }) => ({ label, options: options.filter((it) => matchesSearch(it.label, search)) }))
    .filter(({ options }) => options.length > 0);

  // The picker's own changes and a choice both pass through here. The search is cleared each way,
  // so the popup opens with the unfiltered list.
  function changeOpen(next: boolean): void {
    setOpen(next);
    setSearch("");
  }

  function choose({ value, label }: PickerOption): void {
    onChange({ value, promptValue: label });
    changeOpen(false);
  }

  // The search box depends on the loaded groups and not on the matches. Otherwise a text that
  // matches nothing would remove the box needed to correct it.
  const popup = (
    <OptionsPopup label={field.label}>
      {optionGroups.length > 0 && <OptionSearch placeholder={texts.search} value={search} onChange={setSearch} />}
      {found.length === 0 ? (
        <NoOptions>{optionGroups.length > 0 ? texts.noMatch : noAccounts}</NoOptions>
      ) : (
        <OptionList label={field.label} className="max-h-113 divide-y divide-border py-0">
          {found.map(({ label, options }) => (
            <AccountGroup key={label} label={label}>
              {options.map((option) => (
                <OptionRow key={option.value} selected={option.value === entry.value} onClick={() => choose(option)}>
                  <span className="truncate pl-5.5">{option.label}</span>
                </OptionRow>
              ))}
            </AccountGroup>
          ))}
        </OptionList>
      )}
    </OptionsPopup>
  );

  return (
    <>
      <Picker open={open} onOpenChange={changeOpen} disabled={isLoading} popup={popup}>
        <ChoiceTrigger
          id={id}
          text={asText(entry.promptValue)}
          placeholder={isLoading ? texts.loading : (field.placeholder ?? "请选择")}
        />
      </Picker>
      <OptionsFailure status={status} onRetry={retry}>
        {texts.failed}
      </OptionsFailure>
    </>
  );
}

/**
 * The visible heading is hidden from screen readers because the group already carries the same
 * label, which would otherwise be read twice.
 */
function AccountGroup({ label, children }: { label: string; children: ReactNode }) {
  // The label is lower-cased here because the icon is chosen by comparing with lower-case
  // fragments.
  const Icon = accountGroupIcon(label.toLowerCase());
  return (
    // biome-ignore lint/a11y/useSemanticElements: a group of options, not of form controls
    <div role="group" aria-label={label} className="py-1">
      <div aria-hidden className="flex h-7 items-center gap-2 px-2 text-muted-foreground text-xs">
        <Icon size={14} />
        {label}
      </div>
      {children}
    </div>
  );
}

/**
 * The order decides when several fragments occur, and the whole label is searched. "tiktok seller"
 * gets the TikTok icon although it contains "seller", "amazon vc" gets the factory, "amazon sc"
 * the shopping bag, and a label with none of them the storefront.
 */
function accountGroupIcon(label: string) {
  if (label.includes("tiktok")) return TiktokLogoIcon;
  if (label.includes("vc")) return FactoryIcon;
  return /sc|seller/.test(label) ? ShoppingBagIcon : StorefrontIcon;
}
