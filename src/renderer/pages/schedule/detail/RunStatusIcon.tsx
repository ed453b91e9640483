import { CheckCircleIcon } from "@phosphor-icons/react/CheckCircle";
import { CircleIcon } from "@phosphor-icons/react/Circle";
import { MinusCircleIcon } from "@phosphor-icons/react/MinusCircle";
import { XCircleIcon } from "@phosphor-icons/react/XCircle";
import { Spinner } from "../../../ui-kit/brand/Spinner.tsx";

export function RunStatusIcon({ status }: { status: string }) {
  switch (status) {
    case "queued":
      return <Spinner size={16} className="text-gray-500" />;
    case "running":
      return <Spinner size={16} className="text-info" />;
    case "success":
      return <CheckCircleIcon aria-hidden size={16} weight="fill" className="text-success" />;
    case "failed":
    case "startup_failed":
    case "cancelled":
      return <XCircleIcon aria-hidden size={16} weight="fill" className="text-destructive" />;
    case "skipped":
      return <MinusCircleIcon aria-hidden size={16} weight="fill" className="text-gray-500" />;
    default:
      return <CircleIcon aria-hidden size={16} className="text-gray-300" />;
  }
}
