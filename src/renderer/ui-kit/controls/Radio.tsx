/*
 * Renders one radio button within a label, beside its optional words. useChoiceIds ties the
 * button, the words and the accessible name together by id, and the remaining props go to the
 * primitive.
 */
import { Radio as Primitive } from "@base-ui/react/radio";
import { cn } from "../cn.ts";
import { hasContent } from "../hasContent.ts";
import type { PropsOf } from "../PropsOf.ts";
import { useChoiceIds } from "./useChoiceIds.ts";

export interface RadioProps extends PropsOf<typeof Primitive.Root, "value"> {
  /**
   * A number becomes text before it reaches the primitive, so 2 and "2" are the same choice.
   */
  value: string | number;
}

export function Radio({ id, value, className, children, "aria-labelledby": labelledBy, ...props }: RadioProps) {
  // `id` and `aria-labelledby` are taken out of the props and come back merged in boxProps. Left
  // in, they would overwrite the merged ones, as props is spread last.
  const { labelId, boxProps } = useChoiceIds(id, hasContent(children), labelledBy);
  return (
    <label
      data-slot="choice"
      htmlFor={boxProps.id}
      className={cn(
        "relative inline-flex items-center gap-2 text-sm has-[>[data-disabled]]:cursor-not-allowed has-[>[data-disabled]]:opacity-50",
        className,
      )}
    >
      <Primitive.Root
        nativeButton
        render={<button type="button" />}
        value={String(value)}
        // It stretches over its words, so that a press there takes no cursor out of a text.
        className="focus-ring grid size-4 shrink-0 cursor-[inherit] place-items-center rounded-full border border-gray-400 bg-background after:absolute after:inset-0 data-checked:border-primary data-checked:bg-primary"
        {...boxProps}
        {...props}
      >
        <Primitive.Indicator className="size-2 rounded-full bg-primary-foreground forced-colors:bg-[ButtonText]" />
      </Primitive.Root>
      {hasContent(children) && (
        <span id={labelId} className="min-w-0">
          {children}
        </span>
      )}
    </label>
  );
}
