import { type CheckIssue, check, keepingRecord, nonEmptyText, withRules, z } from "@korvane/protocol";

export const UpdateArtifact = withRules(
  keepingRecord({
    url: nonEmptyText.optional(),
    path: nonEmptyText.optional(),
    /** In Base64. */
    sha512: z.string().regex(/^[A-Za-z0-9+/]{86}==$/),
    size: z.number().positive(),
    arch: z.enum(["arm64", "x64"]).optional(),
  }),
  ({ url, path }, report) => {
    if (!url && !path) report([], "Artifact URL or path is required");
  },
);
export type UpdateArtifact = z.infer<typeof UpdateArtifact>;

/** What the feed says of the newest release. */
export const UpdateManifest = keepingRecord({
  version: nonEmptyText,
  mandatory: z.boolean().optional(),
  releaseRevision: z
    .string()
    .regex(/^[0-9a-f]{7,40}$/i)
    .optional(),
  releaseNotes: z.string().optional(),
  files: z.array(UpdateArtifact).min(1),
});
export type UpdateManifest = z.infer<typeof UpdateManifest>;

export interface Machine {
  /** As Node names it. */
  platform: string;
  arch: string;
}

export type ManifestVerdict =
  | { success: true; manifest: UpdateManifest; artifact: UpdateArtifact }
  | { success: false; issues: { path: string; message: string }[] };

/** Accepts a manifest only when it has an installer for this machine. */
export function validateUpdateManifest(info: unknown, { platform, arch }: Machine): ManifestVerdict {
  const result = check(UpdateManifest, info);
  if (!result.ok) return { success: false, issues: result.issues.map(toPathText) };
  const artifact = result.value.files.find((file) => isFor(file, platform, arch));
  if (artifact) return { success: true, manifest: result.value, artifact };
  return { success: false, issues: [{ path: "files", message: `No artifact matches ${platform}/${arch}` }] };
}

function isFor(artifact: UpdateArtifact, platform: string, arch: string): boolean {
  // One macOS file may hold either processor's code, so there it has to say which.
  if (platform === "darwin") return artifact.arch === arch;
  if (platform === "win32" && arch !== "x64") return false;
  return artifact.arch === undefined || artifact.arch === arch;
}

function toPathText({ path, message }: CheckIssue) {
  return { path: path.join("."), message };
}
