import { openRecord, PluginUserProfileResponse, z } from "@korvane/protocol";

/** Whose account a plugin may act for, and until when. It holds no secret, so a backup may carry it. */
export const Authorization = openRecord({ profile: PluginUserProfileResponse, expiresAt: z.number() });
export type Authorization = z.infer<typeof Authorization>;

/** Gets the account of a user who has agreed. */
export type SignInOnPlatform = (now: number) => Authorization;
