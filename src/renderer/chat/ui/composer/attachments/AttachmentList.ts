import { uniqBy } from "es-toolkit";
import { createStore } from "zustand";
import { fileNameFromPath } from "../../../../files/fileNames.ts";
import { copiedFiles, filesOnDisk } from "../../../../ui-kit/copiedFiles.ts";

/** The path is its identity: no list holds one twice. */
export type ComposerAttachment = { name: string; path: string };

export interface AttachmentOptions {
  maxAttachments?: number;
  /** Told once for each drop, paste or pick of which something was refused. */
  onAttachmentLimitReached?(): void;
  /** Empty for a file that isn't on disk. */
  getFilePath?(file: File): string | null | undefined;
  /** Gives such a file a place on disk. */
  onSaveImageToTemp?(file: File): Promise<string | null | undefined>;
}

/** The files that go with a message. */
export class AttachmentList {
  readonly state = createStore<ComposerAttachment[]>(() => []);

  constructor(
    private readonly options: () => AttachmentOptions,
    private readonly onUserChange: () => void,
  ) {}

  get all(): ComposerAttachment[] {
    return this.state.getState();
  }

  /** For a draft, or what another page hands in. The limit doesn't apply, and no change is reported. */
  replace(attachments: readonly { name: string; path?: string }[]): void {
    const onDisk = attachments.flatMap(({ name, path }) => (path ? { name, path } : []));
    this.state.setState(
      uniqBy(onDisk, ({ path }) => path),
      true,
    );
  }

  add(offered: readonly ComposerAttachment[]): void {
    const { maxAttachments = Number.POSITIVE_INFINITY, onAttachmentLimitReached } = this.options();
    const wanted = uniqBy([...this.all, ...offered], ({ path }) => path);
    const admitted = wanted.slice(0, Math.max(maxAttachments, this.all.length));
    if (admitted.length > this.all.length) {
      this.replace(admitted);
      this.onUserChange();
    }
    if (admitted.length < wanted.length) onAttachmentLimitReached?.();
  }

  addPaths(paths: readonly string[]): void {
    this.add(paths.map((path) => ({ name: fileNameFromPath(path), path })));
  }

  /** Adds those that are on disk, and gives back the others. */
  addFiles(files: readonly File[]): File[] {
    const located = files.map((file) => ({ file, path: this.options().getFilePath?.(file) }));
    this.add(located.flatMap(({ file, path }) => (path ? { name: file.name, path } : [])));
    return located.filter(({ path }) => !path).map(({ file }) => file);
  }

  /** Answers whether the clipboard's files were taken. */
  paste(clipboard: DataTransfer): boolean {
    const { onSaveImageToTemp } = this.options();
    const files = copiedFiles(clipboard);
    const onDisk = filesOnDisk(clipboard);
    const pathless = [...this.addFiles(onDisk), ...files.filter((file) => !onDisk.includes(file))];
    const pictures = onSaveImageToTemp ? pathless : [];
    for (const [index, picture] of pictures.entries()) {
      const name = picture.name || `clipboard-${Date.now()}-${index}`;
      onSaveImageToTemp?.(picture).then(
        (path) => path && this.add([{ name, path }]),
        () => console.warn("[chat] a pasted picture could not be saved"),
      );
    }
    return pathless.length < files.length || pictures.length > 0;
  }

  readonly remove = (path: string): void => {
    this.replace(this.all.filter((attachment) => attachment.path !== path));
    this.onUserChange();
  };
}
