/*
 * Lays out the detail page of a loaded application: a sticky header with one main action, notices
 * about lacking rights, the introduction and the tabs. What appears is decided by the `view` from
 * `useApplicationAccess`; this component only maps its flags and its `action` to elements. The
 * action button and the permission banner can both open the same administrator dialog through
 * `isAsking`. Opening the application and going to the web console leave through the workbench and
 * shell helpers.
 */
import { ArrowSquareOutIcon } from "@phosphor-icons/react/ArrowSquareOut";
import { useState } from "react";
import { useTranslation } from "../../../i18n/useTranslation.ts";
import { ChatMarkdown } from "../../../markdown/ChatMarkdown.tsx";
import { openWebAdminPage } from "../../../shell/web-admin/openWebAdminPage.ts";
import { cn } from "../../../ui-kit/cn.ts";
import { Button } from "../../../ui-kit/controls/Button.tsx";
import { Breadcrumb, BreadcrumbItem, BreadcrumbSeparator } from "../../../ui-kit/navigation/Breadcrumb.tsx";
import { Dialog } from "../../../ui-kit/overlays/Dialog.tsx";
import { openBusinessLeaf } from "../../../workbench/business/openBusinessLeaf.ts";
import { useWorkbenchLayoutBoundStore } from "../../../workbench/layout/useWorkbenchLayoutBoundStore.ts";
import { openWorkspaceTarget } from "../../../workbench/open/openWorkspaceTarget.ts";
import { ApplicationIcon } from "../ApplicationIcon.tsx";
import { buildActivationPath, MANAGE_APP_MARKET, MANAGE_MY_APPS, WEB_CONSOLE_PATHS } from "../access/appAccess.ts";
import { ResourceManagerList } from "../access/ResourceManagerList.tsx";
import { useApplicationAccess } from "../access/useApplicationAccess.ts";
import type { ApplicationDetail } from "../service/applicationRecords.ts";
import { ApplicationDetailTabs } from "./ApplicationDetailTabs.tsx";
import { AppStoreNoticeBanner } from "./AppStoreNoticeBanner.tsx";
import { IntroImageGallery } from "./IntroImageGallery.tsx";

export function ApplicationDetailView({ detail, swatch }: { detail: ApplicationDetail; swatch?: number }) {
  const { t } = useTranslation("appstore");
  const { authProvider, businessApp, firstPage, kind, view } = useApplicationAccess(detail);
  // True once the content is scrolled away from the top. The header then shows its bottom border;
  // before that the border is transparent, so its width does not shift the layout.
  const [isScrolled, setScrolled] = useState(false);
  const [isAsking, setAsking] = useState(false);
  const { appName, summary, iconUrl, introImages = [] } = detail;
  // `||` rather than `??`, because an introduction of nothing but spaces trims to "" and must also
  // fall back to the description. If both are blank, the section is left out.
  const introduction = detail.introduction?.trim() || detail.description.trim();
  // Sets the dialog's title and the resource whose managers it lists, so the two agree. With
  // "contact-activation" these are the activation title and `MANAGE_APP_MARKET`; with any other
  // action, the authorization title and `MANAGE_MY_APPS`.
  const mayActivate = view.action === "contact-activation";

  function openFirstPage() {
    // Both may be absent, and the click then does nothing, not even switch the rail.
    if (!businessApp || !firstPage) return;
    // Switches the rail to the business mode, so that it fits the page opened next.
    useWorkbenchLayoutBoundStore.getState().setRailMode("business");
    openBusinessLeaf(businessApp, firstPage);
  }

  // The tabs get a copy of the detail in which `authProvider` is the value from the access hook,
  // not the one the detail came with. The activation path below is built with the same override,
  // so both work from one provider.
  return (
    <div
      data-application={detail.appCode}
      onScroll={({ currentTarget }) => setScrolled(currentTarget.scrollTop > 0)}
      className="@container h-full scroll-pt-40 overflow-y-auto text-sm"
    >
      <header
        className={cn(
          "page-x sticky top-0 z-20 border-b bg-background pt-5 pb-4",
          isScrolled ? "border-border" : "border-transparent",
        )}
      >
        <Breadcrumb className="mb-3">
          <BreadcrumbItem onClick={() => openWorkspaceTarget({ kind: "appstore" }, { reuse: "navigate" })}>
            {t("title")}
          </BreadcrumbItem>
          <BreadcrumbSeparator />
          <BreadcrumbItem current>{t("detailTitle")}</BreadcrumbItem>
        </Breadcrumb>
        <div className="flex items-center gap-3">
          <ApplicationIcon name={appName} iconUrl={iconUrl} swatch={swatch} className="size-12 text-xl" />
          <div className="min-w-0 flex-1">
            <h1 className="truncate font-semibold text-xl">{appName}</h1>
            <p className="text-muted-foreground">{summary}</p>
          </div>
          {actionButton()}
        </div>
      </header>
      <div className="page-x pb-6">
        {view.showAccountNotice && (
          <AppStoreNoticeBanner>{t("appAndAccountAuthorizationRequiredNotice")}</AppStoreNoticeBanner>
        )}
        {view.showPagePermissionBanner && pagePermissionNotice()}
        {view.showIntroduction && (
          <>
            {introImages.length > 0 && <IntroImageGallery appName={appName} images={introImages} />}
            {introduction && (
              <section className="mb-6">
                <h2 className="mb-2 font-semibold text-base">{t("introduction")}</h2>
                <ChatMarkdown>{introduction}</ChatMarkdown>
              </section>
            )}
          </>
        )}
        <ApplicationDetailTabs detail={{ ...detail, authProvider }} kind={kind} view={view} />
      </div>
      <Dialog
        open={isAsking}
        onOpenChange={setAsking}
        closeable
        title={t(mayActivate ? "contactAdministratorsToActivate" : "contactAdministratorsToAuthorize")}
      >
        <ResourceManagerList resourceCode={mayActivate ? MANAGE_APP_MARKET : MANAGE_MY_APPS} />
      </Dialog>
    </div>
  );

  // This function and the next are declarations, so they are hoisted and the markup above can call
  // them although they come after the `return`. As arrow functions in constants they would never
  // be initialized.
  function actionButton() {
    switch (view.action) {
      case "open":
        return <Button onClick={openFirstPage}>{t("openApplication")}</Button>;
      // Activation happens in the web console. The arrow icon marks that the button leads out of
      // this page.
      case "activate":
        return (
          <Button onClick={() => openWebAdminPage(buildActivationPath({ ...detail, authProvider }))}>
            {t("activateApplication")}
            <ArrowSquareOutIcon size={16} />
          </Button>
        );
      // Both contact cases open the same dialog; its text and list differ through `mayActivate`,
      // which is derived from this same action.
      case "contact-activation":
        return <Button onClick={() => setAsking(true)}>{t("contactToActivate")}</Button>;
      case "contact-authorization":
        return <Button onClick={() => setAsking(true)}>{t("contactToAuthorize")}</Button>;
      // The header then has no button, and the name and summary take up the space.
      case "none":
        return null;
    }
  }

  function pagePermissionNotice() {
    // Someone who cannot manage applications can only ask, so the banner offers the administrator
    // dialog.
    if (!view.canManageMyApps) {
      const ask = (
        <Button variant="outline" size="sm" onClick={() => setAsking(true)}>
          {t("contactToAuthorize")}
        </Button>
      );
      return <AppStoreNoticeBanner action={ask}>{t("pagePermissionRequiredForMember")}</AppStoreNoticeBanner>;
    }
    // Someone who can manage them gets a direct way to the console's page for roles instead.
    const configure = (
      <Button variant="outline" size="sm" onClick={() => openWebAdminPage(WEB_CONSOLE_PATHS.roles)}>
        {t("configureInBanner")}
        <ArrowSquareOutIcon size={16} />
      </Button>
    );
    return <AppStoreNoticeBanner action={configure}>{t("pagePermissionRequired")}</AppStoreNoticeBanner>;
  }
}
