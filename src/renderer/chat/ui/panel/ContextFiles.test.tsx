/*
 * Plays one session whose file list grows between refetches, and checks when the files dialog
 * opens and closes by itself.
 */
import { setTimeout } from "node:timers/promises";
import { QueryClient, QueryClientProvider } from "@tanstack/react-query";
import { act, render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { ChatProvider } from "../../runtime/ChatProvider.tsx";
import type { ChatTransport } from "../../runtime/transport/ChatTransport.ts";
import { ContextFiles } from "./ContextFiles.tsx";

test("the list opens for a new file, but not over a question, which also closes it", async () => {
  const fileNamed = (fileName: string) => ({ artifactId: fileName, fileName, mimeType: null, filePath: null });
  const artifacts = [fileNamed("plan.md")];
  // Hands out a copy, because `make` pushes to the array. If the cache held that same array, a
  // refetch would find no difference and nothing would be drawn again.
  const getSessionContextStrip = async () => ({ artifacts: [...artifacts], inputFiles: [] });
  const transport = { getSessionContextStrip } as Partial<ChatTransport> as ChatTransport;
  const queryClient = new QueryClient();
  const show = (isAsked: boolean) => (
    <QueryClientProvider client={queryClient}>
      <ChatProvider transport={transport} revealLocalFile={() => {}}>
        <ContextFiles sessionId="s" isActive isAsked={isAsked} onOpenFile={() => {}} />
      </ChatProvider>
    </QueryClientProvider>
  );
  const make = (fileName: string) =>
    act(async () => {
      artifacts.push(fileNamed(fileName));
      await queryClient.refetchQueries();
      // The page hears of it a moment later.
      await setTimeout();
    });
  const { rerender } = render(show(true));
  await screen.findByRole("button");
  // Arrives during the question, so it is only noted as known. When the question ends, the effect
  // runs again, finds no unknown file and leaves the list closed.
  await make("report.md");
  rerender(show(false));
  expect(screen.queryByRole("dialog")).toBeNull();
  await make("orders.csv");
  await screen.findByRole("dialog");
  rerender(show(true));
  // Polled, as the dialog may leave the page later than the render that closes it.
  await expect.poll(() => screen.queryByRole("dialog")).toBeNull();
});
