/** Shown in a monospace font. */
export const CODE_FILE_EXTENSIONS: ReadonlySet<string> = new Set(
  "ts tsx js jsx mjs cjs json jsonc css scss less xml yml yaml toml ini sh bash zsh fish py go rs java c cpp h sql".split(
    " ",
  ),
);

/**
 * Lower case and without the dot: "md" is found here, ".MD" or "MD" is not.
 */
export const MARKDOWN_FILE_EXTENSIONS: ReadonlySet<string> = new Set(["md", "markdown"]);
