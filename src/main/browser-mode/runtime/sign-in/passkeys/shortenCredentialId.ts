/** For the log. */
export function shortenCredentialId(id: string | undefined): string {
  if (!id) return "<unavailable>";
  return id.length <= 12 ? id : `${id.slice(0, 6)}…${id.slice(-4)}`;
}
