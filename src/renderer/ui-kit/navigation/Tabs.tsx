/*
 * Dresses the Base UI tabs in three looks. `Tabs` holds the chosen value and passes the look and
 * the unmount setting down through a context, so list, triggers and panels can stand anywhere
 * among its children and still agree. Given `items` instead of children, it builds the same parts
 * itself. Until something is picked, the first enabled item is the one shown.
 */
import { Tabs as Primitive } from "@base-ui/react/tabs";
import { createContext, type ReactNode, use } from "react";
import { cn } from "../cn.ts";
import type { PropsOf } from "../PropsOf.ts";
import { useControllableState } from "../useControllableState.ts";

export type TabsVariant = "segmented" | "subtle" | "underline";

export interface TabItem {
  value: string;
  label: ReactNode;
  content?: ReactNode;
  disabled?: boolean;
  triggerClassName?: string;
  contentClassName?: string;
}

export interface TabsProps {
  variant?: TabsVariant;
  /** Unmounts a panel while another tab is selected; otherwise it is only hidden. */
  destroyOnHidden?: boolean;
  value?: string;
  defaultValue?: string;
  onValueChange?: (value: string) => void;
  /** Used only when there are no children. */
  items?: readonly TabItem[];
  listClassName?: string;
  className?: string;
  children?: ReactNode;
}

// A list that scrolls would cut off a ring outside its triggers, so there the ring lies inside.
const LOOKS = {
  segmented: {
    list: "h-10 overflow-x-auto rounded-md bg-gray-100 p-0.5",
    trigger:
      "flex-1 rounded-[calc(var(--radius-md)-1px)] px-3 focus-visible:-outline-offset-3! data-active:bg-background data-active:text-foreground data-active:shadow-xs",
  },
  subtle: {
    list: "gap-2 overflow-x-auto",
    trigger:
      "h-8 flex-1 rounded-full px-3 font-normal focus-visible:-outline-offset-3! data-active:bg-gray-150 data-active:font-semibold data-active:text-primary",
  },
  underline: {
    list: "gap-6 border-border border-b",
    trigger: [
      "relative h-10 rounded-sm data-active:text-foreground",
      "after:absolute after:inset-x-0 after:-bottom-px after:h-0.5 after:scale-x-0 after:bg-primary after:transition-transform after:duration-200 data-active:after:scale-x-100 motion-reduce:after:transition-none",
    ],
  },
};

/**
 * Spares the parts from being given the same props one by one. The defaults match those of `Tabs`.
 */
const Settings = createContext<{ variant: TabsVariant; destroyOnHidden: boolean }>({
  variant: "segmented",
  destroyOnHidden: false,
});

export function Tabs({
  variant = "segmented",
  destroyOnHidden = false,
  value,
  defaultValue,
  onValueChange,
  items = [],
  listClassName,
  className,
  children,
}: TabsProps) {
  const [picked, setPicked] = useControllableState<string | undefined>(value, defaultValue);
  // Worked out on each render and not stored, so it follows items that arrive late or become
  // disabled before anything is picked. With a disabled "a" before "b" and "c" it is "b". Where
  // children are given their values are not known here, so the choice needs `value` or
  // `defaultValue`.
  const firstEnabled = children === undefined ? items.find((item) => !item.disabled) : undefined;

  return (
    <Settings value={{ variant, destroyOnHidden }}>
      <Primitive.Root
        value={picked ?? firstEnabled?.value ?? null}
        onValueChange={(next) => {
          // The primitive allows values of other types, while callers are promised a string.
          setPicked(String(next));
          onValueChange?.(String(next));
        }}
        className={cn("flex min-w-0 flex-col", className)}
      >
        {children ?? <ItemTabs items={items} listClassName={listClassName} />}
      </Primitive.Root>
    </Settings>
  );
}

/**
 * With `activateOnFocus` an arrow key selects the tab it reaches, without Enter. The remaining
 * props are spread last, so a caller can switch that off; `className` is taken out first, so that
 * it adds to the classes here and does not replace them.
 */
export function TabsList({ className, ...props }: PropsOf<typeof Primitive.List>) {
  return (
    <Primitive.List
      activateOnFocus
      className={cn("flex w-full shrink-0 [scrollbar-width:none]", LOOKS[use(Settings).variant].list, className)}
      {...props}
    />
  );
}

/**
 * `min-w-max` keeps a label from being squeezed, so a list that is too narrow scrolls instead. The
 * hover colour is left off disabled triggers and off the selected one, which has a colour of its
 * own.
 */
export function TabsTrigger({ className, ...props }: PropsOf<typeof Primitive.Tab>) {
  return (
    <Primitive.Tab
      className={cn(
        "focus-ring inline-flex min-w-max items-center justify-center gap-1.5 whitespace-nowrap font-medium text-gray-600 text-sm",
        props.disabled ? "cursor-not-allowed opacity-50" : "not-data-active:hover:text-foreground",
        LOOKS[use(Settings).variant].trigger,
        className,
      )}
      {...props}
    />
  );
}

/**
 * A panel that stays mounted keeps the state of its components while another tab is shown. With
 * `destroyOnHidden` it starts afresh each time.
 */
export function TabsContent({ className, ...props }: PropsOf<typeof Primitive.Panel>) {
  return (
    <Primitive.Panel
      keepMounted={!use(Settings).destroyOnHidden}
      className={cn("focus-ring rounded-sm", className)}
      {...props}
    />
  );
}

/**
 * `value` pairs a trigger with its panel and is the React key of both, so it must be unique among
 * the items.
 */
function ItemTabs({ items, listClassName }: { items: readonly TabItem[]; listClassName?: string }) {
  return (
    <>
      <TabsList className={listClassName}>
        {items.map((item) => (
          <TabsTrigger key={item.value} value={item.value} disabled={item.disabled} className={item.triggerClassName}>
            {item.label}
          </TabsTrigger>
        ))}
      </TabsList>
      {items.map((item) => (
        // An empty panel would be a stop for the Tab key that nobody can see.
        <TabsContent key={item.value} value={item.value} className={cn("empty:hidden", item.contentClassName)}>
          {item.content}
        </TabsContent>
      ))}
    </>
  );
}
