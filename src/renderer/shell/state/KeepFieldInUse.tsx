import { Component, type ReactNode } from "react";
import { awaitField, type FindField, rememberFieldInUse } from "../../ui-kit/fieldInUse.ts";

interface KeepFieldInUseProps {
  /** A new number says that the children are mounted anew. */
  mounting: number;
  children: ReactNode;
}

/** Whoever types in a field when the pages are mounted anew goes on in it. Only a class hears of it before the field goes. */
export class KeepFieldInUse extends Component<KeepFieldInUseProps> {
  override getSnapshotBeforeUpdate({ mounting }: KeepFieldInUseProps): FindField | null {
    return mounting === this.props.mounting ? null : rememberFieldInUse();
  }

  override componentDidUpdate(_props: KeepFieldInUseProps, _state: unknown, find: FindField | null): void {
    if (find) awaitField(find);
  }

  override render(): ReactNode {
    return this.props.children;
  }
}
