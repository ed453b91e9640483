/*
 * Shows the static basics of the kit: colours, type sizes, badges, avatars and buttons. Each
 * section lays its controls out in named samples, and most of the samples come from mapping a list
 * of variants, sizes or colours. Those lists thus decide the sample names too, and
 * gallery.app.test.ts looks some of them up, such as "default" and "destructive". Nothing here
 * holds state.
 */
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { Pennant } from "../brand/Pennant.tsx";
import { cn } from "../cn.ts";
import { Button } from "../controls/Button.tsx";
import { IconButton } from "../controls/IconButton.tsx";
import { Avatar, AvatarGroup } from "../display/Avatar.tsx";
import { Badge } from "../display/Badge.tsx";
import { Sample, Section } from "./Section.tsx";
import { say } from "./say.ts";

/**
 * Whole class names, because Tailwind generates just the classes that it finds written out in the
 * source. The sample's name is the class without its first three characters: "bg-gray-100" becomes
 * "gray-100".
 */
const SWATCHES = [
  "bg-frame",
  "bg-background",
  "bg-gray-100",
  "bg-gray-200",
  "bg-gray-400",
  "bg-gray-600",
  "bg-gray-900",
  "bg-primary",
  "bg-signal",
  "bg-destructive",
];

/**
 * The image of the largest avatar is broken data, so its fallback has to stand in. The group gets
 * five avatars with a max of 3, to show the overflow. Each letter there is the eighth character of
 * its colour class: "bg-tag-cyan" gives "C".
 */
export function FoundationSection() {
  return (
    <Section title="Colour and type" note="Solid colour asks for an act, tint informs. The pennant means: your turn.">
      <div className="flex w-full flex-wrap gap-4">
        {SWATCHES.map((color) => (
          <Sample key={color} name={color.slice(3)} className="w-23">
            <div className={cn("h-11 w-full rounded-md border border-black/5", color)} />
          </Sample>
        ))}
      </div>
      <div className="flex w-full flex-wrap items-baseline gap-6">
        <p className="font-medium text-3xl">{say("Home greeting 28", "首页问候 28")}</p>
        <p className="font-semibold text-xl">{say("Page title 20", "页面标题 20")}</p>
        <p className="font-semibold text-base">{say("Dialog title 16", "对话框标题 16")}</p>
        <p>{say("Reading text 14", "阅读文字 14")}</p>
        <p className="text-muted-foreground text-xs">{say("Second line, tag, menu 12", "次要文字 12")}</p>
      </div>
      <Sample name="badges" className="w-auto">
        <div className="flex items-center gap-2">
          <Badge variant="info">{say("Open", "进行中")}</Badge>
          <Badge variant="success">{say("Paid", "已付款")}</Badge>
          <Badge variant="warning">{say("Late", "已逾期")}</Badge>
          <Badge variant="error">{say("Failed", "失败")}</Badge>
          <Badge>{say("Draft", "草稿")}</Badge>
          <Pennant />
        </div>
      </Sample>
      <Sample name="avatars">
        <div className="flex items-center gap-3">
          {(["xs", "sm", "md", "lg"] as const).map((size) => (
            <Avatar key={size} size={size} fallback={say("M", "敏")} />
          ))}
          <Avatar size="xl" src="data:image/png;base64,broken" fallback={say("MQ", "敏")} />
        </div>
      </Sample>
      <Sample name="avatar group">
        <AvatarGroup max={3}>
          {["bg-tag-cyan", "bg-tag-orange", "bg-tag-purple", "bg-tag-red", "bg-tag-blue"].map((color) => (
            <Avatar key={color} fallback={color.charAt(7).toUpperCase()} className={color} />
          ))}
        </AvatarGroup>
      </Sample>
    </Section>
  );
}

/**
 * One row for each variant, with the same five buttons in the same order. The plain button stays
 * first: the tests take the first button of a sample for the height of 36 and for the destructive
 * colour.
 */
export function ButtonSection() {
  // Read once, as four buttons in each row share this text.
  const save = say("Save", "保存");
  return (
    <Section title="Button" note="One solid button per surface. Normal, loading, disabled, small and icon.">
      {(["default", "secondary", "outline", "ghost", "destructive"] as const).map((variant) => (
        <Sample key={variant} name={variant} className="w-88">
          <div className="flex items-center gap-2">
            <Button variant={variant}>{save}</Button>
            <Button variant={variant} loading>
              <PlusIcon size={16} />
              {save}
            </Button>
            <Button variant={variant} disabled>
              {save}
            </Button>
            <Button variant={variant} size="sm">
              {save}
            </Button>
            <IconButton variant={variant} label={say("Add", "添加")}>
              <PlusIcon size={16} />
            </IconButton>
          </div>
        </Sample>
      ))}
      <Sample name="full width">
        <Button fullWidth variant="outline">
          <PlusIcon size={16} />
          {say("New task", "新建任务")}
        </Button>
      </Sample>
    </Section>
  );
}
