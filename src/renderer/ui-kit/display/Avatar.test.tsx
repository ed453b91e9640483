/*
 * Tests the fallback of a single avatar, and how a group counts the avatars it doesn't show.
 */
import { fireEvent, render, screen } from "@testing-library/react";
import { expect, test } from "vitest";
import { Avatar, AvatarGroup } from "./Avatar.tsx";

test("an avatar falls back when its image fails, and tries a new source again", () => {
  const { container, rerender } = render(<Avatar src="a.png" alt="Mia" fallback="M" />);
  fireEvent.error(screen.getByRole("img"));
  expect(container).toHaveTextContent("M");
  // The failure is remembered for "a.png" alone, so another address brings the image back.
  rerender(<Avatar src="b.png" alt="Mia" fallback="M" />);
  expect(screen.getByRole("img")).toHaveAttribute("src", "b.png");
});

// No `max` shows all five, and 0 leaves only the counter. The stray text is neither shown nor
// counted.
test.each([
  [undefined, "ABCDE"],
  [3, "ABC+2"],
  [0, "+5"],
])("a group with max %s reads %s", (max, text) => {
  const { container } = render(
    <AvatarGroup max={max}>
      stray text
      {[..."ABCDE"].map((letter) => (
        <Avatar key={letter} fallback={letter} />
      ))}
    </AvatarGroup>,
  );
  expect(container.textContent).toBe(text);
});
