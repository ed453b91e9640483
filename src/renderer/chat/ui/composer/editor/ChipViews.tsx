/*
 * Draws the chips of the editor's document as React components. For each chip node the editor
 * calls `drawChip`, which hands back an empty span and records it in a store; `ChipViews`
 * subscribes to that store and renders a portal into each span. Selecting or removing a node only
 * changes the store, so React redraws chips without the editor's help.
 */
import type { NodeViewRenderer } from "@tiptap/core";
import { memo } from "react";
import { createPortal } from "react-dom";
import { createStore, useStore } from "zustand";
import { BiReferenceCard } from "../../chips/BiReferenceCard.tsx";
import { FileChip } from "../../chips/FileChip.tsx";
import { SkillChip } from "../../chips/SkillChip.tsx";
import { boardOf, type Chip, chipOf } from "./chips.ts";

interface ChipPlace {
  key: number;
  element: HTMLElement;
  chip: Chip;
  selected: boolean;
}

export type ChipPlaces = ReturnType<typeof createChipPlaces>;

/** The editor makes an empty element for each chip, and `ChipViews` draws into it. */
export function createChipPlaces() {
  const places = createStore<ChipPlace[]>(() => []);
  // `true` replaces the state. Merging, the store's default, would turn the array into a plain
  // object.
  const change = (next: (all: ChipPlace[]) => ChipPlace[]) => places.setState(next, true);
  let lastKey = 0;

  const drawChip: NodeViewRenderer = ({ node }) => {
    const key = ++lastKey;
    const element = Object.assign(document.createElement("span"), { className: "mx-px" });
    const select = (selected: boolean) =>
      change((all) => all.map((place) => (place.key === key ? { ...place, selected } : place)));
    const chip = chipOf(node);
    if (chip) change((all) => [...all, { key, element, chip, selected: false }]);
    return {
      dom: element,
      selectNode: () => select(true),
      deselectNode: () => select(false),
      // The keys of a focused board chip are its own: Enter opens its preview.
      stopEvent: ({ type }) => type.startsWith("key"),
      // Takes the portal away together with the editor's element.
      destroy: () => change((all) => all.filter((place) => place.key !== key)),
    };
  };
  return { places, drawChip };
}

/**
 * The key keeps a chip's component mounted when others go: of 1, 2 and 3, removing 2 leaves 1 and
 * 3 as they are.
 */
export const ChipViews = memo(({ places }: Pick<ChipPlaces, "places">) =>
  useStore(places).map(({ key, element, ...shown }) => createPortal(<ChipView {...shown} />, element, key)),
);

function ChipView({ chip: { type, attrs }, selected }: Pick<ChipPlace, "chip" | "selected">) {
  if (type === "skill") return <SkillChip slug={attrs.slug} selected={selected} />;
  if (type === "fileRef") return <FileChip title={attrs.title} mimeType={attrs.mimeType} selected={selected} />;
  return <BiReferenceCard card={boardOf(attrs)} selected={selected} />;
}
