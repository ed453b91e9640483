/*
 * Renders the lines as the chat does and checks what a user sees and can click: chips and groups,
 * questions with answers, and the process timeline. Chinese and English appear side by side,
 * because the tools' built-in copy is Chinese while translated texts follow the window's language.
 */
import { makeQuestionCard } from "@korvane/protocol/testing";
import { render, screen } from "@testing-library/react";
import userEvent from "@testing-library/user-event";
import { expect, test, vi } from "vitest";
import { showLanguage } from "../../../../i18n/showLanguage.fixture.ts";
import type { UiMessagePart } from "../../../runtime/messages/UiMessage.ts";
import { ToolPresentationContext } from "../../../runtime/ToolPresentationContext.ts";
import { done, makeCall, makeLineCall } from "../toolCalls.fixture.ts";
import { ProcessToolLine } from "./ProcessToolLine.tsx";
import { ProcessToolTimeline } from "./ProcessToolTimeline.tsx";
import { ToolCallList } from "./ToolCallList.tsx";

const button = (name: string | RegExp) => screen.getByRole("button", { name });
/**
 * Collects the texts that are marked as running, in document order.
 */
const shimmering = () => [...document.querySelectorAll(".shimmer")].map(({ textContent }) => textContent?.trim());

test("a chip reports its call, and a group that was folded stays so while calls join it", async () => {
  const onClick = vi.fn();
  const [read, write] = [makeCall("read", { path: "a.csv" }, done), makeCall("write", { path: "b.md" })];
  const { rerender } = render(<ToolCallList parts={[read, write]} onToolCallClick={onClick} />);
  // The group's title shimmers because one of its calls runs. The finished read adds nothing, and
  // "b.md" is listed because it is part of the write's label; a separate summary gets no status.
  expect(shimmering()).toEqual(["正在操作文件 2 个", "正在写入文件", "b.md"]);
  await userEvent.click(button(/b\.md/));
  expect(onClick.mock.calls).toEqual([[write.toolCallId]]);

  // Folds the group, which is open at first. The rerender keeps the first call, whose id is the
  // group's key, so the component and its folded state survive the new title and the third call.
  await userEvent.click(button("正在操作文件 2 个"));
  rerender(
    <ToolCallList parts={[read, { ...write, ...done }, makeCall("edit", {}, done)]} onToolCallClick={onClick} />,
  );
  // `getByRole` throws if it finds more than one button, so this also proves that the chips are
  // hidden.
  expect(screen.getByRole("button")).toHaveAccessibleName("已操作文件 3 个");
  expect(screen.getByRole("button")).toHaveAttribute("aria-expanded", "false");
  expect(shimmering()).toEqual([]);
});

test("without a handler nothing can be clicked", () => {
  render(<ToolCallList parts={[makeCall("exec", { command: "ls" })]} />);
  render(<ProcessToolLine part={{ name: "proposed_plan", state: "input-streaming" }} />);
  // Finding a single button shows that the plan's line isn't one: a chip without a handler is
  // disabled, but a process line becomes a plain row.
  expect(screen.getByRole("button")).toBeDisabled();
  expect(screen.getByText("Generating plan…")).toHaveClass("shimmer");
});

test("questions show with their answers, in the window's language", async () => {
  const cards = [makeQuestionCard(), makeQuestionCard({ id: "card-2", title: "Anything else?" })];
  const call = makeCall("request_user_waiting", { cards });
  // The second answer names its card but selects nothing, which should read as "No answer
  // provided".
  const answers = [{ cardId: "card-1", selectedOptionIds: ["de"] }, { cardId: "card-2" }];
  const output = { data: { resolution: "answered", answers } };
  const result: UiMessagePart = { type: "tool-result", toolCallId: call.toolCallId, toolName: call.toolName, output };
  const { container, rerender } = render(<ToolCallList parts={[call]} />);
  // Without a result the call still runs, so the title is the tool's Chinese label and no question
  // has an answer yet.
  expect(container.textContent).toBe("正在询问用户Which marketplace?Anything else?");

  // The result joins the call by its id, which completes it and switches the title to the
  // translated count.
  rerender(<ToolCallList parts={[call, result]} />);
  expect(container.textContent).toBe("Asked 2 questionsWhich marketplace?GermanyAnything else?No answer provided");
  // Nothing is rendered anew by hand here: the mounted component has to follow the change of
  // language itself.
  await showLanguage("zh-CN");
  expect(container.textContent).toBe("已询问 2 个问题Which marketplace?GermanyAnything else?未提供答案");
});

test("a timeline folds by stage, and follows the chat's presentation", async () => {
  const onClick = vi.fn();
  const [search, list] = [makeLineCall("tool_search", { query: "mail" }, done), makeLineCall("tool_list")];
  // Replaces the wording of one tool while it runs, so "Looking around" can come only from the
  // context.
  const entry = {
    targetKey: "builtin:tool_list",
    surface: "process-line",
    copy: { running: "Looking around" },
  } as const;
  render(
    <ToolPresentationContext value={{ schemaVersion: 1, entries: [entry] }}>
      <ProcessToolTimeline tools={[search, list]} onToolCallClick={onClick} />
    </ToolPresentationContext>,
  );
  // The first click reports the search call. The second hits the stage's title, which folds it and
  // must not reach the handler, so one report is expected in all.
  await userEvent.click(button("已完成工具搜索 mail"));
  await userEvent.click(button("Search available tools"));
  expect(onClick.mock.calls).toEqual([[search.id]]);
  const lines = screen.getAllByRole("button").map(({ textContent }) => textContent);
  // The folded search stage keeps its title but loses its line, while the list stage stays open:
  // folding one leaves the other alone.
  expect(lines).toEqual(["Search available tools", "List available tools", "Looking around"]);
});
