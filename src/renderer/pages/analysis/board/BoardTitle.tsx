/*
 * Shows a board's name as a heading and lets it be renamed in place. The pencil swaps the heading
 * for a text field, and however editing ends, a single callback decides whether to report the new
 * name, then brings the heading back. The field keeps its own draft, so a cancelled edit leaves
 * nothing behind.
 */
import { CheckIcon } from "@phosphor-icons/react/Check";
import { PencilSimpleIcon } from "@phosphor-icons/react/PencilSimple";
import { XIcon } from "@phosphor-icons/react/X";
import { useRef, useState } from "react";
import { flushSync } from "react-dom";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { IconButton } from "../../../ui-kit/controls/IconButton.tsx";
import { Input } from "../../../ui-kit/controls/Input.tsx";
import { type EditEnd, useInPlaceEdit } from "../../../ui-kit/controls/useInPlaceEdit.ts";
import { TruncatedTextWithTooltip } from "../../../ui-kit/display/TruncatedTextWithTooltip.tsx";

interface BoardTitleProps {
  name: string;
  /** Only with another name. */
  onRename(name: string): void;
}

export function BoardTitle({ name, onRename }: BoardTitleProps) {
  const { t } = useTranslation("analysis");
  const [isRenaming, setRenaming] = useState(false);
  // Null while the field is shown, since the pencil is mounted only with the heading.
  const pencil = useRef<HTMLButtonElement>(null);

  if (isRenaming) {
    const finish = (newName: string, { keeps, byKey }: EditEnd) => {
      // Drops cancelled edits, empty names and unchanged ones: for a board named Sales, typing "
      // Sales " is trimmed to the same name and reports nothing.
      if (keeps && newName && newName !== name) onRename(newName);
      // Renders the heading right away, as the pencil must be mounted again before the next line
      // can focus it.
      flushSync(() => setRenaming(false));
      if (byKey) pencil.current?.focus();
    };
    return <TitleField name={name} onDone={finish} />;
  }
  return (
    <div className="group/title flex min-w-0 items-center gap-1">
      <h1 className="min-w-0 font-semibold text-xl">
        <TruncatedTextWithTooltip text={name} placement="bottom" />
      </h1>
      <IconButton
        ref={pencil}
        label={t("treeRename")}
        className="opacity-0 focus-visible:opacity-100 group-hover/title:opacity-100"
        onClick={() => setRenaming(true)}
      >
        <PencilSimpleIcon size={16} />
      </IconButton>
    </div>
  );
}

function TitleField({ name, onDone }: { name: string; onDone(name: string, how: EditEnd): void }) {
  const { t } = useTranslation("analysis");
  const [text, setText] = useState(name);
  const box = useRef<HTMLDivElement>(null);
  // Trims here, so the parent compares and reports a name without outer spaces.
  const { end, field } = useInPlaceEdit((how) => onDone(text.trim(), how), true, box);
  return (
    <div ref={box} className="flex min-w-0 max-w-100 flex-1 items-center gap-1">
      <Input
        value={text}
        aria-label={t("treeRename")}
        inputClassName="font-semibold"
        onChange={({ target }) => setText(target.value)}
        {...field}
      />
      <IconButton tabIndex={-1} label={t("confirm")} onClick={() => end({ keeps: true, byKey: true })}>
        <CheckIcon size={16} />
      </IconButton>
      <IconButton tabIndex={-1} label={t("cancel")} onClick={() => end({ keeps: false, byKey: true })}>
        <XIcon size={16} />
      </IconButton>
    </div>
  );
}
