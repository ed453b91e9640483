/*
 * Renders the gallery's samples of messages, overlays and waiting states. Some are drawn in their
 * final state straight away, such as open toasts and running spinners, while others wait for a
 * press or a pointer. Two ways of opening things appear side by side: components driven by props
 * and state, and calls such as `toast.success` and `Dialog.warning` made from a click handler.
 * Elements needed more than once are built first and then placed in several samples, so a change
 * to one shows in each place that uses it.
 */
import { ArrowClockwiseIcon } from "@phosphor-icons/react/ArrowClockwise";
import { BrowsersIcon } from "@phosphor-icons/react/Browsers";
import { FolderSimpleIcon } from "@phosphor-icons/react/FolderSimple";
import { TrashIcon } from "@phosphor-icons/react/Trash";
import { WarningCircleIcon } from "@phosphor-icons/react/WarningCircle";
import { useState } from "react";
import { Spinner } from "../brand/Spinner.tsx";
import { WorkingMark } from "../brand/WorkingMark.tsx";
import { Button } from "../controls/Button.tsx";
import { Input } from "../controls/Input.tsx";
import { Loading } from "../feedback/Loading.tsx";
import { StatusPanel } from "../feedback/StatusPanel.tsx";
import { Toast, toast } from "../feedback/toast.ts";
import { Dialog } from "../overlays/Dialog.tsx";
import { Drawer } from "../overlays/Drawer.tsx";
import { Dropdown } from "../overlays/Dropdown.tsx";
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
  DropdownMenuTrigger,
} from "../overlays/DropdownMenu.tsx";
import { HintTooltip } from "../overlays/HintTooltip.tsx";
import { Popover, PopoverContent, PopoverTitle, PopoverTrigger } from "../overlays/Popover.tsx";
import { Tooltip } from "../overlays/Tooltip.tsx";
import { Select } from "../select/Select.tsx";
import { Sample, Section } from "./Section.tsx";
import { countries, longText } from "./samples.ts";
import { say } from "./say.ts";

export function MessageSection() {
  // Spread into the four toasts that are part of the section itself. They are open from the first
  // render without a click, and with `portal: false` they belong to their sample boxes. The button
  // further down takes the other way and raises a toast by a call.
  const inPlace = { open: true, portal: false, duration: 0 };
  // Used by the first static toast and by the one the button raises, so the same words can be
  // compared in both.
  const cleared = say("Local cache cleared", "本地缓存已清除");
  return (
    <Section title="Messages" note="A status speaks in its own colour on its own tint, with a filled icon.">
      <Sample name="toasts" className="w-96 gap-3">
        <Toast {...inPlace} variant="success" title={cleared} />
        <Toast
          {...inPlace}
          variant="error"
          title={say("Failed to clear the cache.", "清除缓存失败。")}
          description={say("Please try again later.", "请稍后重试。")}
        />
      </Sample>
      <Sample name="toasts, long" className="w-96 gap-3">
        <Toast
          {...inPlace}
          variant="warning"
          title={say("You can add up to 5 attachments.", "最多可添加 5 个附件。")}
        />
        <Toast {...inPlace} variant="info" description={longText()} />
      </Sample>
      <Sample name="toast and hint">
        <Button variant="outline" onClick={() => toast.success(cleared)}>
          {say("Show a toast", "显示提示")}
        </Button>
        <div className="relative mt-12 w-full">
          <HintTooltip visible variant="error" title={say("Passwords don’t match", "两次输入的密码不一致")} />
          <Input aria-label="Password" type="password" error defaultValue="northpine" />
        </div>
      </Sample>
    </Section>
  );
}

export function OverlaySection() {
  // A plain function that returns an element, not a component. That lets its result go both where
  // a child is expected, as in `Tooltip` and `Dropdown`, and into the `render` prop of the popover
  // and menu triggers.
  const trigger = (english: string, chinese: string) => <Button variant="outline">{say(english, chinese)}</Button>;
  // The slice takes United States, Germany, Mexico and Japan. Mexico is the disabled entry of the
  // list, so its place among the first four is what gives the dropdowns a disabled item; moving it
  // further down in `countries` would lose that case. Both dropdowns, on click and on hover, are
  // given this same array of elements.
  const items = countries()
    .slice(0, 4)
    .map(({ value, label, disabled }) => (
      <Dropdown.Item key={value} disabled={disabled}>
        {label}
      </Dropdown.Item>
    ));
  // The menu puts a plain item, an inset disabled one without an icon, a submenu and a destructive
  // one together, so their alignment can be compared. The samples that need state of their own are
  // left to `ModalSamples`, whose changes then do not render this section again.
  return (
    <Section
      title="Overlays"
      note="Only what covers something else gets a shadow. The button of a dialog repeats the verb of its title."
    >
      <Sample name="tooltip" className="w-auto">
        <Tooltip content={longText()} arrowClassName="bg-gray-600">
          {trigger("Point at me", "指向这里")}
        </Tooltip>
      </Sample>
      <Sample name="popover" className="w-auto">
        <Popover>
          <PopoverTrigger render={trigger("Details", "详情")} />
          <PopoverContent>
            <PopoverTitle>{say("What this rule does", "规则说明")}</PopoverTitle>
            <p className="text-muted-foreground">{longText()}</p>
          </PopoverContent>
        </Popover>
      </Sample>
      <Sample name="dropdown" className="w-auto">
        <Dropdown placement="bottomLeft" content={items}>
          {trigger("Country", "国家")}
        </Dropdown>
      </Sample>
      <Sample name="dropdown on hover" className="w-auto">
        <Dropdown trigger="hover" placement="bottomRight" content={items}>
          {trigger("Country", "国家")}
        </Dropdown>
      </Sample>
      <Sample name="menu" className="w-auto">
        <DropdownMenu>
          <DropdownMenuTrigger render={trigger("Tab actions", "标签页操作")} />
          <DropdownMenuContent className="w-40">
            <DropdownMenuItem>
              <ArrowClockwiseIcon />
              {say("Refresh Tab", "刷新标签页")}
            </DropdownMenuItem>
            <DropdownMenuItem inset disabled>
              {say("Pin Tab", "固定标签页")}
            </DropdownMenuItem>
            <DropdownMenuSub>
              <DropdownMenuSubTrigger>
                <FolderSimpleIcon />
                {say("Move to", "移动到")}
              </DropdownMenuSubTrigger>
              <DropdownMenuSubContent>
                <DropdownMenuItem>Oakfold</DropdownMenuItem>
                <DropdownMenuItem>Northpine</DropdownMenuItem>
              </DropdownMenuSubContent>
            </DropdownMenuSub>
            <DropdownMenuSeparator />
            <DropdownMenuItem variant="destructive">
              <TrashIcon />
              {say("Delete", "删除")}
            </DropdownMenuItem>
          </DropdownMenuContent>
        </DropdownMenu>
      </Sample>
      <ModalSamples />
    </Section>
  );
}

/**
 * Shows a dialog and a drawer that are opened through state, and a confirmation that is opened by
 * a call. It returns a fragment, so its samples become direct children of the section around it.
 */
function ModalSamples() {
  // One value for both overlays, so they can't be open together: with "drawer" the dialog's `open`
  // is false, and with undefined both are closed.
  const [shown, setShown] = useState<"dialog" | "drawer">();
  // Ignores whatever it is called with, so any report from `onOpenChange` closes, even one that
  // carries true. That works because opening goes through the two buttons, which set the state
  // themselves. The dialog's confirm and cancel also end here, since a controlled overlay stays
  // open until this state changes.
  const close = () => setShown(undefined);
  // The same element is placed three times: inside the dialog, on its own, and inside the drawer.
  // The two inner places show a confirmation raised while another overlay is already open. It does
  // not touch `shown`, so neither calling it up nor answering it closes the dialog or drawer
  // beneath through this state.
  const clearCache = (
    <Button
      variant="outline"
      onClick={() =>
        Dialog.warning({
          title: say("Clear the standard browser cache?", "清除标准浏览器缓存？"),
          children: say(
            "Websites in the standard browser may require you to sign in again.",
            "标准浏览器中的网站可能需要重新登录。",
          ),
          confirmText: say("Confirm clear", "确认清除"),
          // Confirming clears nothing in the gallery; it just raises the toast that would report
          // success.
          onConfirm: () => toast.success(say("Local cache cleared", "本地缓存已清除")),
          onCancel: () => {},
        })
      }
    >
      {say("Clear cache", "清除缓存")}
    </Button>
  );
  // `Select` uses `defaultValue`, so its choice lives in the control and not in this component.
  // The long text above it makes the content wrap in both the dialog and the drawer.
  return (
    <>
      <Sample name="dialog" className="w-auto">
        <Button variant="outline" onClick={() => setShown("dialog")}>
          {say("Move store", "迁移店铺")}
        </Button>
        <Dialog
          closeable
          open={shown === "dialog"}
          title={say("Move store", "迁移店铺")}
          confirmText={say("Move", "迁移")}
          onOpenChange={close}
          onConfirm={close}
          onCancel={close}
        >
          <p className="mb-4">{longText()}</p>
          <div className="flex gap-2">
            <Select aria-label="Country" options={countries()} defaultValue="de" />
            {clearCache}
          </div>
        </Dialog>
      </Sample>
      <Sample name="confirm" className="w-auto">
        {clearCache}
      </Sample>
      <Sample name="drawer" className="w-auto">
        <Button variant="outline" onClick={() => setShown("drawer")}>
          {say("Open rule", "打开规则")}
        </Button>
        <Drawer showMaximize open={shown === "drawer"} title={say("Advertising rule", "广告规则")} onOpenChange={close}>
          <p className="mb-4">{longText()}</p>
          {clearCache}
        </Drawer>
      </Sample>
    </>
  );
}

/**
 * Draws the states a view can be in before it has content. Nothing here changes: `loading` is
 * passed as a constant true, so the indicators stay for as long as the page is open. The select
 * benchmark hides the other sections for this reason, as running spinners would be counted in its
 * timings.
 */
export function WaitingSection() {
  const loading = say("Loading...", "加载中...");
  // The empty and failed panels share one component and differ in icon, texts and actions; the
  // failed one colours its icon itself. Of the two `Loading` samples, the first has no children,
  // and the second is of type "container" and wraps a paragraph, to show the indicator together
  // with content.
  return (
    <Section
      title="Empty, loading, failed"
      note="Say what is missing and offer the next step. No drawings, no apologies."
    >
      <Sample name="empty" className="w-90">
        <StatusPanel
          className="w-full rounded-lg border"
          icon={<BrowsersIcon />}
          title={say("No browser environments", "暂无浏览器环境")}
          description={say("You can create one in Korvane Admin.", "可以在 Korvane 管理后台创建。")}
        >
          <Button size="sm">Korvane Admin</Button>
        </StatusPanel>
      </Sample>
      <Sample name="failed" className="w-90">
        <StatusPanel
          className="w-full rounded-lg border"
          icon={<WarningCircleIcon className="text-destructive" />}
          title={say("This page could not be displayed", "无法显示此页面")}
          description={say("Try again or close this tab.", "请重试或关闭此标签页。")}
        >
          <Button size="sm">{say("Retry", "重试")}</Button>
          <Button size="sm" variant="outline">
            {say("Close Tab", "关闭标签页")}
          </Button>
        </StatusPanel>
      </Sample>
      <Sample name="loading, full" className="w-32">
        <Loading loading />
      </Sample>
      <Sample name="loading over content" className="w-40">
        <Loading loading type="container">
          <p className="h-24 overflow-hidden">{longText()}</p>
        </Loading>
      </Sample>
      <Sample name="spinners">
        <span className="flex items-center gap-2 text-muted-foreground">
          <Spinner className="text-primary" />
          {loading}
        </span>
        <span className="flex items-center gap-2">
          <WorkingMark />
          <span className="shimmer">{say("Korvane is planning...", "Korvane 正在规划...")}</span>
        </span>
      </Sample>
    </Section>
  );
}
