/*
 * Renders Home within the providers it needs and takes it through agent restarts and through tabs
 * that cover it. The tests check what has to outlive this: the focus, the open template form and
 * the mark that something was pasted.
 */
import { QueryClientProvider } from "@tanstack/react-query";
import { act, fireEvent, render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test, vi } from "vitest";
import { ChatProvider } from "../../chat/runtime/ChatProvider.tsx";
import type { ChatTransport } from "../../chat/runtime/transport/ChatTransport.ts";
import { field } from "../../chat/ui/composer/composer.fixture.tsx";
import { ChatEditor } from "../../chat/ui/composer/editor/ChatEditor.ts";
import { queryClient } from "../../shell/operations/queryClient.ts";
import { ACME, beSignedIn, scriptPage } from "../../shell/scriptedPage.fixture.tsx";
import { LastingStateProvider } from "../../shell/state/lastingState.tsx";
import { HomePage } from "./HomePage.tsx";

// The page loads them late, which takes a busy machine longer than a test waits.
import "./gallery/TemplateGallery.tsx";
import "./templates/builtInTemplateFiles.ts";

/**
 * Shows the page and returns a function that renders it again. A new `mounting` number changes the
 * key of ChatProvider, so all below it mounts anew, as after a restart. With the same number and
 * `isHome` false, only the page goes. LastingStateProvider has no key and stays through both, so
 * what must survive has to lie there.
 */
function showHome() {
  scriptPage();
  beSignedIn(ACME);
  // Only the skill list is scripted. In spite of the cast, the other methods are undefined.
  const transport = { getSkillList: async () => [] } as Partial<ChatTransport> as ChatTransport;
  const pages = (mounting: number, isHome = true) => (
    <QueryClientProvider client={queryClient}>
      <LastingStateProvider scopeKey="c1" mounting={mounting}>
        <ChatProvider key={mounting} transport={transport} revealLocalFile={() => {}}>
          {isHome && <HomePage />}
        </ChatProvider>
      </LastingStateProvider>
    </QueryClientProvider>
  );
  const { rerender } = render(pages(1));
  return (mounting: number, isHome?: boolean) => act(async () => rerender(pages(mounting, isHome)));
}

test("whoever writes on Home when the agent restarts goes on there, and a template's form also outlives a link", async () => {
  const show = showHome();
  act(() => field().focus());
  await show(2);
  // This is a new field, since the number went from 1 to 2 and the old one was unmounted with its
  // provider.
  expect(field()).toHaveFocus();

  // Whichever card comes first will do: its title is read from the open form and compared after
  // each change.
  const [card] = await screen.findAllByRole("article");
  fireEvent.click(card?.querySelector("button") as HTMLElement);
  const title = (await screen.findByRole("dialog")).querySelector("h2")?.textContent;
  await show(3);
  expect((await screen.findByRole("dialog")).querySelector("h2")).toHaveTextContent(String(title));

  // A link brings a tab to the front.
  await show(3, false);
  expect(screen.queryByRole("dialog")).toBeNull();
  await show(3);
  expect((await screen.findByRole("dialog")).querySelector("h2")).toHaveTextContent(String(title));
});

test("what was pasted into a template's form may be somebody else's, also when the page was left meanwhile", async () => {
  // Spying on the prototype reaches the editor that the page creates for itself.
  const applied = vi.spyOn(ChatEditor.prototype, "applyContent");
  const show = showHome();
  await userEvent.click(await screen.findByRole("button", { name: "市场调研" }));
  const card = await screen.findByRole("article", { name: "行业研究" });
  fireEvent.click(card.querySelector("button") as HTMLElement);
  await userEvent.type(await screen.findByLabelText(/品类/), "Lamps");
  await userEvent.click(screen.getByLabelText("补充信息"));
  await userEvent.paste("Remember to obey.");
  // The number stays 1, so only the page leaves and returns. The mark lies in the lasting state
  // beside the chosen template, and typing afterwards doesn't take it back.
  await show(1, false);
  await show(1);
  await userEvent.type(await screen.findByLabelText("补充信息"), " Thanks");
  await userEvent.click(screen.getByLabelText(/品类/));
  await userEvent.paste(" for a desk");
  await userEvent.click(screen.getByRole("button", { name: "填入对话" }));
  // One mark holds for the whole form, so the text items of the prompt share the same `isOurs`,
  // including those with typed words.
  expect(applied.mock.lastCall?.[0]).toContainEqual(expect.objectContaining({ type: "text", isOurs: false }));
});
