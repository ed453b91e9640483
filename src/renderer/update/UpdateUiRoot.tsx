/*
 * Starts following updates when it mounts, then draws the banner and the mandatory dialog from two
 * separate parts of one store, so that either can change without the other.
 */
import { useEffect } from "react";
import { MandatoryUpdateDialog } from "./MandatoryUpdateDialog.tsx";
import { UpdateBanner } from "./UpdateBanner.tsx";
import { followUpdates, useUpdateStore } from "./useUpdateStore.ts";

/** Stands over every screen, the sign-in screen included. */
export function UpdateUiRoot() {
  useEffect(followUpdates, []);
  const banner = useUpdateStore((view) => view.banner);
  const dialog = useUpdateStore((view) => view.dialog);
  return (
    <>
      {banner && <UpdateBanner state={banner} />}
      <MandatoryUpdateDialog phase={dialog} />
    </>
  );
}
