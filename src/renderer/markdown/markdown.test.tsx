/*
 * Renders `ChatMarkdown` and checks what a reader sees, clicks or opens, so that parser, sanitizer
 * and components are tested together; only the case of file addresses calls its function directly.
 * Stubs stand in for the system: `desktopAPI` for what it opens, `LinkedFileOpener` for files
 * named in a text. Settings are given as a JSON script in the head, which has to be there before
 * the render that needs it.
 */
import { render, screen } from "@testing-library/react";
import { userEvent } from "@testing-library/user-event";
import { afterEach, expect, test, vi } from "vitest";
import { toast } from "../ui-kit/feedback/toast.ts";
import { ChatMarkdown } from "./ChatMarkdown.tsx";
import { LinkedFileOpener, NamedFiles, ProjectFolder } from "./linkedFileContexts.ts";
import { fileUrlToLocalPath } from "./openLinkUrl.ts";

afterEach(() => {
  // A lookup by id finds the first element, so settings left behind would hide those of a later
  // test.
  vi.unstubAllGlobals();
  document.getElementById("settings")?.remove();
});

test("HTML is drawn, but nothing of it that could run or load", () => {
  const { container } = render(
    <ChatMarkdown>
      {[
        "**重要：**请看<br><b onclick='steal()' style='background:url(https://evil.example)'>bold</b>",
        "<table><tr><td>cell</td></tr></table>",
        "<script>steal()</script><style>*{color:red}</style><iframe src='https://evil.example'></iframe>",
        "<form action='https://evil.example'><object data='x'></object></form><svg><image href='https://evil.example'/></svg>",
        "<picture><source srcset='https://evil.example/a.png'><img srcset='https://evil.example/b.png' src='//evil.example/c.png'></picture>",
        "[one](javascript:steal()) <a href=' jAvascript:steal()'>two</a> [three](data:text/html,evil)",
      ].join("\n\n")}
    </ChatMarkdown>,
  );
  expect(container.querySelector("strong")).toHaveTextContent("重要：");
  expect(container.querySelector("br + b")).toHaveTextContent("bold");
  expect(screen.getByRole("cell")).toHaveTextContent("cell");
  // The words "steal" and "evil" stand in every handler and address above, so one search of the
  // markup finds any that came through, in an attribute as well.
  expect(container.innerHTML).not.toMatch(/steal|evil|color:red|<(script|style|iframe|form|object|source|img)/);
});

test("a single tilde is a range and stays, in Chinese too; two strike through", () => {
  // Both halves matter, since Chinese text has a strikethrough step of its own, which needs the
  // same setting.
  const text = "3~5 days, returns 7~10 ~~weeks~~。运费5~10元，约2~3天，原价~~$39.90~~现价$29.90";
  const { container } = render(<ChatMarkdown>{text}</ChatMarkdown>);
  expect(container).toHaveTextContent(text.replaceAll("~~", ""));
  // Single tildes taken as a pair, as around "5 days, returns 7", would add an entry here.
  expect([...container.querySelectorAll("del")].map((struck) => struck.textContent)).toEqual(["weeks", "$39.90"]);
});

test("a star between the numbers of a size stays, and others emphasize", () => {
  // The outer stars of "*Sizes: … cm*" have to find each other across the two that multiply. In
  // "**A**4" a digit follows the closing stars, but a letter stands before them.
  const { container } = render(<ChatMarkdown>*Sizes: 10*20*30cm*，10厘米*20厘米, the *n*th, 2 **A**4</ChatMarkdown>);
  expect(container).toHaveTextContent("Sizes: 10*20*30cm，10厘米*20厘米, the nth, 2 A4");
});

test("what is nested too deeply to be drawn reads as it was written, and the rest stays", () => {
  // React logs an error that a boundary catches, which is expected here.
  vi.spyOn(console, "error").mockImplementation(() => {});
  const endless = `${"- ".repeat(5000)}Mug`;
  // Two texts in one render show that the failure of the first stays within its own boundary.
  const { container } = render(
    <>
      <ChatMarkdown>{endless}</ChatMarkdown>
      <ChatMarkdown>**Lamp**</ChatMarkdown>
    </>,
  );
  expect(container).toHaveTextContent(`${endless}Lamp`);
});

test("a letter keeps its lines, each once", () => {
  // Has each way to end a line: a bare line end, two blanks before it, `<br>`, and `<br>` with a
  // line end behind it, which must count once.
  const letter = "Kind **regards**,\n*Ann Lee*  \nAcme<br>Berlin<br>\nGermany\n\n- Mail\n  by Friday";
  const { container } = render(<ChatMarkdown keepsLines>{letter}</ChatMarkdown>);
  // Only the breaks are left as tags. A break drawn twice would leave an empty string between
  // "Berlin" and "Germany".
  const [signature, item] = [...container.querySelectorAll("p, li")].map(({ innerHTML }) =>
    innerHTML.replace(/<(?!br)[^>]*>/g, "").split(/<br>\s*/),
  );
  expect([signature, item]).toEqual([
    ["Kind regards,", "Ann Lee", "Acme", "Berlin", "Germany"],
    ["Mail", "by Friday"],
  ]);
});

// Numbers that differ stay as written, with their gaps and repeats. One number throughout is the
// habit of letting Markdown count, so 5, 5, 5 goes on to 5, 6, 7.
test.each([
  ["1. Mug\n3. Lamp\n3. Cable\n7. Tray", [1, 3, 3, 7]],
  ["5. Mug\n\n5. Lamp\n5. Cable", [5, 6, 7]],
])("%j is numbered %j", (list, numbers) => {
  render(<ChatMarkdown>{list}</ChatMarkdown>);
  // The number is read from the item's `value`, as a list marker is no part of its text.
  expect(screen.getAllByRole<HTMLLIElement>("listitem").map(({ value }) => value)).toEqual(numbers);
});

test("a row with more cells than its table's heading keeps them", () => {
  // The last filled cell counts: two for the mug, whose third is empty, and four for the earbuds.
  // So the table gets four columns, and shorter rows are filled up with empty cells.
  const rows = "|Product|Price|\n|-|-:|\n|Mug|9.99||\n|Earbuds|Bluetooth 5.3|29.99|140|";
  const { container } = render(<ChatMarkdown>{rows}</ChatMarkdown>);
  const drawn = [...container.querySelectorAll("tr")].map(({ cells }) => [...cells].map((cell) => cell.textContent));
  expect(drawn).toEqual([
    ["Product", "Price", "", ""],
    ["Mug", "9.99", "", ""],
    ["Earbuds", "Bluetooth 5.3", "29.99", "140"],
  ]);
});

test("a path with spaces is a link, and a remark in brackets isn't", async () => {
  const openFile = vi.fn();
  // The link's words begin with code, so its "[" and "](" are in different nodes. "2.5" doesn't
  // end like a file name, because a digit follows the dot, and what is in code is left alone.
  const text =
    "See [`Report`, new](/home/Ann Lee/12月 报告 #1 (100%).xlsx), ![Chart](/home/Ann Lee/a.png) [1](see page 2.5) `[a](b c.md)`";
  const { container } = render(
    <LinkedFileOpener value={openFile}>
      <ChatMarkdown>{text}</ChatMarkdown>
    </LinkedFileOpener>,
  );
  expect(container).toHaveTextContent("See Report, new, [1](see page 2.5) [a](b c.md)");
  expect(screen.getByRole("img", { name: "Chart" })).toBeInTheDocument();
  // `getByRole` throws if there is more than one link, so this also shows that the other brackets
  // made none.
  await userEvent.click(screen.getByRole("link"));
  expect(openFile.mock.calls).toEqual([["/home/Ann Lee/12月 报告 #1 (100%).xlsx"]]);
});

test("a question about a link tells letters apart that look alike", async () => {
  // The host begins with a Cyrillic letter that looks like the Latin one. Only the "xn--" form in
  // the dialog shows the difference.
  render(<ChatMarkdown>{"<a href='https://\u0430mazon.com'>Amazon</a>"}</ChatMarkdown>);
  await userEvent.click(screen.getByRole("link"));
  expect(screen.getByRole("dialog")).toHaveTextContent("https://xn--mazon-3ve.com/");
});

test("a link asks first, and stays open when the system refuses it", async () => {
  // The system reports a file it can't open by resolving with a text, not by rejecting. That text
  // has to count as a failure.
  const shell = { openFile: vi.fn(async () => "No application"), openExternal: vi.fn(async () => {}) };
  vi.stubGlobal("authAPI", {});
  vi.stubGlobal("desktopAPI", { shell });
  render(
    <ChatMarkdown>{"[Help](https://example.com/a?b=1) and [Report](file:///C:/Users/a%20b/report.pdf)"}</ChatMarkdown>,
  );

  await userEvent.click(screen.getByRole("link", { name: "Help" }));
  expect(screen.getByRole("dialog", { name: "Open external link?" })).toHaveTextContent("https://example.com/a?b=1");
  expect(shell.openExternal).not.toHaveBeenCalled();
  await userEvent.click(screen.getByRole("button", { name: "Open link" }));
  expect(shell.openExternal).toHaveBeenCalledWith("https://example.com/a?b=1");
  expect(screen.queryByRole("dialog")).toBeNull();

  await userEvent.click(screen.getByRole("link", { name: "Report" }));
  await userEvent.click(screen.getByRole("button", { name: "Open link" }));
  // The path "/C:/Users/a%20b/report.pdf" is decoded, loses its first slash and gets backslashes.
  expect(shell.openFile).toHaveBeenCalledWith("C:\\Users\\a b\\report.pdf");
  expect(screen.getByRole("alert")).toHaveTextContent("Could not open this link.");
});

test("a footnote leads to its own text's note, and a path to its file and picture", async () => {
  const scrolledTo: Element[] = [];
  // A plain function, as `this` is the element that is scrolled to; an arrow function wouldn't get
  // it.
  vi.spyOn(Element.prototype, "scrollIntoView").mockImplementation(function (this: Element) {
    scrolledTo.push(this);
  });
  const openFile = vi.fn();
  // "~" in a path stands for this folder.
  document.head.insertAdjacentHTML(
    "beforeend",
    `<script id="settings" type="application/json">{"homeDir":"/home/u"}</script>`,
  );
  // Used for two texts on one page, so that both have a note 1 with the same id.
  const text = (name: string) =>
    `Up[^1]: [${name}](</home/u/a b/100%.csv>) [Windows](C:/Users/u/报告.md) ![Chart](/home/u/chart.png)\n\n[^1]: Since ${name}`;
  render(
    <LinkedFileOpener value={openFile}>
      <ChatMarkdown>{text("May")}</ChatMarkdown>
      <ChatMarkdown>{text("June")}</ChatMarkdown>
      <NamedFiles
        value={["C:\\out\\stock.csv", "/out/my-stock.csv", "/home/u/shop/sum.md", "/home/u/shop/2026/sum.md"]}
      >
        <ChatMarkdown>{"[Stock](./stock.csv) [Other](other.csv) [Saved](~/Downloads/a.csv)"}</ChatMarkdown>
        <ProjectFolder value="/home/u/shop">
          <ChatMarkdown>{"[Orders](<in/Dec 29.csv>) [Sum](sum.md) [Shop](//shop.example)"}</ChatMarkdown>
        </ProjectFolder>
      </NamedFiles>
    </LinkedFileOpener>,
  );
  // The second "1" belongs to June. A search of the whole page would find May's note first.
  await userEvent.click(screen.getAllByRole("link", { name: "1" })[1] as Element);
  expect(scrolledTo.map((note) => note.textContent)).toEqual([expect.stringContaining("Since June")]);
  await userEvent.click(screen.getByRole("link", { name: "June" }));
  await userEvent.click(screen.getAllByRole("link", { name: "Windows" })[0] as Element);
  // "./stock.csv" fits "C:\out\stock.csv" but not the newer "/out/my-stock.csv", because a name
  // has to match as a whole.
  await userEvent.click(screen.getByRole("link", { name: "Stock" }));
  await userEvent.click(screen.getByRole("link", { name: "Saved" }));
  // No named file ends like this, so the path begins in the project folder.
  await userEvent.click(screen.getByRole("link", { name: "Orders" }));
  // Two named files end in "sum.md". The one right in the project folder is opened, though the
  // other is newer.
  await userEvent.click(screen.getByRole("link", { name: "Sum" }));
  expect(openFile.mock.calls).toEqual([
    ...[["/home/u/a b/100%.csv"], ["C:/Users/u/报告.md"], ["C:\\out\\stock.csv"]],
    ...[["/home/u/Downloads/a.csv"], ["/home/u/shop/in/Dec 29.csv"], ["/home/u/shop/sum.md"]],
  ]);
  expect(screen.queryByRole("dialog")).toBeNull();
  expect(screen.getAllByRole<HTMLImageElement>("img", { name: "Chart" })[0]?.src).toMatch(/\/home\/u\/chart\.png\?/);
  const tell = vi.spyOn(toast, "error");
  // This text has no project folder around it, and no named file fits, so there is nothing to open
  // or to ask about.
  await userEvent.click(screen.getByRole("link", { name: "Other" }));
  expect(tell).toHaveBeenCalledWith({ title: "File not found", description: "other.csv" });
  expect(screen.queryByRole("dialog")).toBeNull();
  // Two slashes begin a web address without its scheme, not a path, so this one asks.
  await userEvent.click(screen.getByRole("link", { name: "Shop" }));
  expect(screen.getByRole("dialog")).toHaveTextContent("//shop.example");
});

test("an address in quotation marks is linked without them", () => {
  // The mark after "mug" ends the address, and so does the last one, but the apostrophe in
  // "O’Neill" has a letter behind it and stays. The address of "Own" was written out by its author
  // and keeps its marks.
  const text = "参见“https://shop.example/mug”，或者 ‘https://shop.example/O’Neill’。 [Own](https://shop.example/“a”)";
  const { container } = render(<ChatMarkdown>{text}</ChatMarkdown>);
  // What is cut from an address goes back behind the link, so no character is lost.
  expect(container).toHaveTextContent("参见“https://shop.example/mug”，或者 ‘https://shop.example/O’Neill’。 Own");
  expect(screen.getAllByRole("link").map((link) => link.getAttribute("href"))).toEqual([
    "https://shop.example/mug",
    "https://shop.example/O%E2%80%99Neill",
    "https://shop.example/%E2%80%9Ca%E2%80%9D",
  ]);
});

test("a file address is a path on this machine, or refused", () => {
  // The scheme may be in capitals, and "localhost" is this machine.
  expect(["FILE:///home/u/notes.txt", "file://localhost/tmp/a.txt"].map(fileUrlToLocalPath)).toEqual([
    "/home/u/notes.txt",
    "/tmp/a.txt",
  ]);
  // Another machine can be named by the host, by a path with two slashes, or by an escaped
  // backslash, which shows only once the path is decoded.
  for (const address of [
    "file://server/share/x.txt",
    "file:////server/share/x.txt",
    "file:///%5Cserver/x",
    "https://a.example/x",
  ]) {
    // The address is given as the message, so that a failure tells which one it was.
    expect(() => fileUrlToLocalPath(address), address).toThrow("Only local file URLs");
  }
});

test("a picture from one of our services loads; a foreign one shows its host and waits for a click", async () => {
  const service = (url: string) => ({ url, configured: true });
  const ours = service("https://api.shop.example");
  // The store alone has an origin of its own, so the first picture can load only if
  // `objectStorage.endpoint` is compared too.
  const settings = {
    business: ours,
    gateway: ours,
    webAdmin: ours,
    releases: ours,
    website: ours,
    objectStorage: { endpoint: service("https://ours.store.example") },
  };
  document.head.insertAdjacentHTML(
    "beforeend",
    `<script id="settings" type="application/json">${JSON.stringify(settings)}</script>`,
  );
  // The query changes the foreign picture's address while its host and place in the text stay the
  // same.
  const pictures = (query: string) =>
    `![own](https://ours.store.example/a.png) ![foreign](https://theirs.store.example/b.png?${query})`;
  const shown = () => screen.getAllByRole<HTMLImageElement>("img").map((image) => image.alt);

  const { rerender } = render(<ChatMarkdown>{pictures("first")}</ChatMarkdown>);
  expect(shown()).toEqual(["own"]);
  await userEvent.click(screen.getByRole("button", { name: "Load picture from theirs.store.example" }));
  expect(shown()).toEqual(["own", "foreign"]);

  // The same place now has another address. The click was for the first one and must not load the
  // second.
  rerender(<ChatMarkdown>{pictures("second")}</ChatMarkdown>);
  expect(shown()).toEqual(["own"]);
});
