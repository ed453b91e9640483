import { useTranslation } from "../../i18n/useTranslation.ts";

export function AccessForbiddenPage() {
  const { t } = useTranslation("common");
  return <ErrorStatusPage code="403" title={t("accessForbidden")} description={t("accessForbiddenDescription")} />;
}

export function PageNotFoundPage() {
  return (
    <ErrorStatusPage
      code="404"
      title="Page not found"
      description="The link may be broken or the page has been removed."
    />
  );
}

function ErrorStatusPage({ code, title, description }: { code: string; title: string; description: string }) {
  return (
    <div className="mx-auto flex h-full max-w-xl flex-col items-center justify-center gap-1 px-6 text-center">
      <p className="text-muted-foreground">{code}</p>
      <h1 className="font-semibold text-xl">{title}</h1>
      <p className="text-muted-foreground">{description}</p>
    </div>
  );
}
