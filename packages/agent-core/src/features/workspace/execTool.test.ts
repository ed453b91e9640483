/*
 * Has a model call `exec` where `closedOff` gives nothing, and checks the card that the user gets.
 */
import { expect, test, vi } from "vitest";
import { modelCalling, signedInAgent } from "../../testing/testAgent.fixture.ts";

// As on other systems, and in some containers.
vi.mock("./closedOff.ts", () => ({ closedOff: () => undefined }));

test("where no command can be kept offline, each says that it can connect, and is allowed by itself", async () => {
  const { window } = await signedInAgent({ model: modelCalling(["exec", { command: "echo 1" }]) });
  const { event } = await window.run("Count");
  // An event of another type leaves `card` undefined, which fails the check below.
  const [card] = event.type === "WAITING_REQUESTED" ? event.cards : [];
  expect([card?.title, card?.actions?.length]).toEqual(["Run a command that can go online", 2]);
});
