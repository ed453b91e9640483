import { QueryClientProvider } from "@tanstack/react-query";
import { act, fireEvent, render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { ChatProvider } from "../../chat/runtime/ChatProvider.tsx";
import type { ChatTransport } from "../../chat/runtime/transport/ChatTransport.ts";
import { field } from "../../chat/ui/composer/composer.fixture.tsx";
import { queryClient } from "../../shell/operations/queryClient.ts";
import { ACME, beSignedIn, scriptPage } from "../../shell/scriptedPage.fixture.tsx";
import { LastingStateProvider } from "../../shell/state/lastingState.tsx";
import { HomePage } from "./HomePage.tsx";

test("whoever writes on Home when the agent restarts goes on there, and a template's form also outlives a link", async () => {
  scriptPage();
  beSignedIn(ACME);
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
  act(() => field().focus());
  await act(async () => rerender(pages(2)));
  expect(field()).toHaveFocus();

  const [card] = await screen.findAllByRole("article");
  fireEvent.click(card?.querySelector("button") as HTMLElement);
  const title = (await screen.findByRole("dialog")).querySelector("h2")?.textContent;
  await act(async () => rerender(pages(3)));
  expect((await screen.findByRole("dialog")).querySelector("h2")).toHaveTextContent(String(title));

  // A link brings a tab to the front.
  await act(async () => rerender(pages(3, false)));
  expect(screen.queryByRole("dialog")).toBeNull();
  await act(async () => rerender(pages(3)));
  expect((await screen.findByRole("dialog")).querySelector("h2")).toHaveTextContent(String(title));
});
