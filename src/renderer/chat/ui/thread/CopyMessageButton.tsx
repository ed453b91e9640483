import { CheckIcon } from "@phosphor-icons/react/Check";
import { CopyIcon } from "@phosphor-icons/react/Copy";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { useCopy } from "../../../shell/useCopy.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { Tooltip } from "../../../ui-kit/overlays/Tooltip.tsx";

export function CopyMessageButton({ text }: { text: string }) {
  const { t } = useTranslation("chat");
  const { isCopied, copy } = useCopy(1000);
  const label = t(isCopied ? "message.copied" : "message.copy");
  const Icon = isCopied ? CheckIcon : CopyIcon;
  return (
    <Tooltip content={label} delay={300} closeOnClick={false}>
      <Button aria-label={label} size="icon" variant="ghost" className="text-gray-500" onClick={() => copy(text)}>
        <Icon aria-hidden size={16} />
      </Button>
    </Tooltip>
  );
}
