import { Component, type ReactNode } from "react";
import { awaitField, type FieldInUse, rememberFieldInUse } from "../../ui-kit/fieldInUse.ts";

interface KeepFieldInUseProps {
  /** A new number says that the children are mounted anew. */
  mounting: number;
  children: ReactNode;
}

/** Whoever types in a field when the pages are mounted anew goes on in it. Only a class hears of it before the field goes. */
export class KeepFieldInUse extends Component<KeepFieldInUseProps> {
  override getSnapshotBeforeUpdate({ mounting }: KeepFieldInUseProps): FieldInUse | null {
    return mounting === this.props.mounting ? null : rememberFieldInUse();
  }

  override componentDidUpdate(_props: KeepFieldInUseProps, _state: unknown, field: FieldInUse | null): void {
    if (field) awaitField(field);
  }

  override render(): ReactNode {
    return this.props.children;
  }
}
