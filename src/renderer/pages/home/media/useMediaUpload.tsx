/*
 * Gathers the files of one upload field by drop or by the system's file dialog. Both ways end in
 * `add`, which finds each file's path through the desktop bridge and has the whole batch judged
 * against the files already held. The list itself lives in the form, so the hook only reads it and
 * reports the next one.
 */
import { useRef } from "react";
import { useFileDropZone } from "../../../ui-kit/useFileDropZone.ts";
import type { MediaFileValue } from "../templates/catalogRecords.ts";
import { admitMediaFiles } from "./admitMediaFiles.ts";
import type { MediaControlProps } from "./MediaControlProps.ts";
import { filesOf } from "./MediaEntries.ts";

/** A field's files, and the two ways in for more. Draw `input` inside the element that gets `dropProps`. */
export function useMediaUpload({ field, form, onChange, onError }: MediaControlProps) {
  const rule = field.media?.upload;
  const files = filesOf(form, field);
  const inputRef = useRef<HTMLInputElement>(null);
  const setFiles = (next: readonly MediaFileValue[]) => onChange({ files: { [field.id]: next } });

  function add(offered: File[]): void {
    if (!rule) return;
    const located = offered.map((file) => ({ file, path: window.desktopAPI.getFilePath(file) }));
    // The batch gives either an error or a list. On an error `setFiles` isn't called, so the held
    // files stay as they were.
    const outcome = admitMediaFiles(files, located, rule);
    if ("error" in outcome) onError(outcome.error);
    else setFiles(outcome.files);
  }

  // A field without an upload rule gets 0 here, and `add` ignores whatever is offered to it.
  const maxFiles = rule?.maxFiles ?? 0;
  return {
    ...useFileDropZone({ enabled: true, onFiles: add }),
    files,
    maxFiles,
    pick: () => inputRef.current?.click(),
    // A file is known by its path, so removal works with any object that carries the same path,
    // and two files of the same name in different folders stay distinct.
    remove: (file: MediaFileValue) => setFiles(files.filter(({ path }) => path !== file.path)),
    input: (
      <input
        ref={inputRef}
        type="file"
        hidden
        accept={rule?.extensions.map((extension) => `.${extension}`).join(",")}
        multiple={maxFiles > 1}
        onChange={({ target }) => {
          // The selection is copied into an array before the input is cleared, because clearing
          // drops it.
          add([...(target.files ?? [])]);
          // Else the same file, picked again, would be no change.
          target.value = "";
        }}
      />
    ),
  };
}
