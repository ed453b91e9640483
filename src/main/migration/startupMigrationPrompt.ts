/**
 * The place for the offer to take over the earlier product's data, which may install the "migration" phase before the
 * phases run. The offer isn't built yet: every launch starts with its own profile.
 */
export async function runStartupMigrationPrompt(bootstrap: { run(): Promise<void> }): Promise<void> {
  await bootstrap.run();
}
