import { CheckIcon } from "@phosphor-icons/react/Check";
import { CopyIcon } from "@phosphor-icons/react/Copy";
import { useState } from "react";
import { copyTextToClipboard } from "../../../shell/copyTextToClipboard.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";

/** Says that it has copied for as long as it is shown. When the clipboard refuses, it just doesn't say so. */
export function CopyButton({ label, getText }: { label: string; getText(): string }) {
  const [isCopied, setCopied] = useState(false);
  const Icon = isCopied ? CheckIcon : CopyIcon;
  const copy = () =>
    copyTextToClipboard(getText()).then(
      () => setCopied(true),
      () => {},
    );
  return (
    <Button variant="ghost" size="sm" className="ml-auto flex text-gray-600" onClick={copy}>
      <Icon aria-hidden size={14} />
      {isCopied ? "已复制" : label}
    </Button>
  );
}
