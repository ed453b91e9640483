/*
 * Renders the kit's demo page: a header with a language link, then the sections one below the
 * other. The sections take no props; texts come from say and the choice of sections from the
 * page's address. The gallery keeps no state of its own.
 */
import { Mark } from "../brand/Mark.tsx";
import { ButtonSection, FoundationSection } from "./basicSections.tsx";
import { ChoiceSection, TextFieldSection } from "./formSections.tsx";
import { NavigationSection, TableSection } from "./layoutSections.tsx";
import { MessageSection, OverlaySection, WaitingSection } from "./messageSections.tsx";
import { DateSection, LabelSection, SelectSection, TreeSection } from "./pickerSections.tsx";
import { say } from "./say.ts";

/**
 * The link's address is a bare query, so following it replaces the whole query: the language
 * changes, and any section filter is dropped.
 */
export function Gallery() {
  return (
    <main className="mx-auto max-w-360 px-12 py-10">
      <header className="flex items-center gap-4 pb-7">
        <Mark size={40} />
        <div className="flex-1">
          <h1 className="font-semibold text-xl">Kit</h1>
          <p className="text-muted-foreground">Every control in every state. Hover, press and focus are live.</p>
        </div>
        <a href={say("?lang=zh-CN", "?lang=en")} className="focus-ring rounded-sm text-primary">
          {say("中文", "English")}
        </a>
      </header>
      <FoundationSection />
      <ButtonSection />
      <TextFieldSection />
      <ChoiceSection />
      <SelectSection />
      <DateSection />
      <TreeSection />
      <LabelSection />
      <NavigationSection />
      <TableSection />
      <MessageSection />
      <OverlaySection />
      <WaitingSection />
    </main>
  );
}
