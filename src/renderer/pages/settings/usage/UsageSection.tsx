import { CreditQuotaCard } from "./CreditQuotaCard.tsx";
import { UsageDetailsCard } from "./UsageDetailsCard.tsx";
import { UsageDistributionCard } from "./UsageDistributionCard.tsx";

/** Each card loads, fails and tries again by itself. */
export function UsageSection() {
  return (
    <div className="flex flex-col gap-5">
      <CreditQuotaCard />
      <UsageDistributionCard />
      <UsageDetailsCard />
    </div>
  );
}
