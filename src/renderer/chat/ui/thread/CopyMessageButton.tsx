import { CheckIcon } from "@phosphor-icons/react/Check";
import { CopyIcon } from "@phosphor-icons/react/Copy";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { readAsShown } from "../../../shell/copiedAsShown.ts";
import { useCopy } from "../../../shell/useCopy.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { Tooltip } from "../../../ui-kit/overlays/Tooltip.tsx";

interface CopyMessageButtonProps {
  text: string;
  /** Where the text is shown with its lists and tables. */
  findShown?(button: Element): Element[];
}

export function CopyMessageButton({ text, findShown }: CopyMessageButtonProps) {
  const { t } = useTranslation("chat");
  const { isCopied, copy } = useCopy(1000);
  const label = t(isCopied ? "message.copied" : "message.copy");
  const Icon = isCopied ? CheckIcon : CopyIcon;
  function copyWithLook(button: Element): void {
    const shown = findShown?.(button) ?? [];
    const root = document.createElement("div");
    root.append(...shown.map((element) => element.cloneNode(true)));
    copy(text, shown[0]?.parentElement ? readAsShown(root, shown[0].parentElement).html : undefined);
  }
  return (
    <Tooltip content={label} delay={300} closeOnClick={false}>
      <Button
        aria-label={label}
        size="icon"
        variant="ghost"
        className="text-gray-500"
        onClick={({ currentTarget }) => copyWithLook(currentTarget)}
      >
        <Icon aria-hidden size={16} />
      </Button>
    </Tooltip>
  );
}
