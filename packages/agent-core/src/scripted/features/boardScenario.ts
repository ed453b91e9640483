/*
 * Plays a model that publishes a sample board in two calls: it lists the boards, then creates one,
 * and at last says where it is. The step follows from the number of results, and a failure at
 * either call ends the scenario. Name and place are worked out by placeIn at each step from the
 * first listing, which was taken before the publishing, so the answer names the very board that
 * was published.
 */
import { check, openRecord, z } from "@korvane/protocol";
import { withDescendants } from "../../features/boards/BoardTree.ts";
import { ToldBoard } from "../../features/boards/boardTools.ts";
import type { InBothLanguages } from "../inBothLanguages.ts";
import { answer, call, remark, type Scenario, type Scene, think } from "../Scene.ts";

const Listed = openRecord({ data: openRecord({ nodes: z.array(ToldBoard) }) });

/** Looks at the tree, then publishes a board where the user has pointed, under a name that is still free. */
export const board: Scenario = (scene) => {
  const { say, results } = scene;
  const [listed, published] = results;
  if (!listed) {
    return [
      think(say("I should see which boards there are, so as not to replace one.", "先看看已有哪些看板，以免覆盖。")),
      call("board_list", {}),
    ];
  }
  // Covers both calls, since either may have failed by now.
  const failed = results.find(({ ok }) => !ok);
  if (failed) {
    return [answer(say(`The board was not published. ${failed.errorText}`, `看板没能发布。${failed.errorText}`))];
  }

  const listing = check(Listed, listed.output);
  // A listing that can't be read counts as an empty tree, so the board gets the plain title and
  // goes to the default group.
  const { name, group, place } = placeIn(listing.ok ? withDescendants(listing.value.data.nodes) : [], scene);
  if (!published) {
    return [
      remark(
        say("I'll put the key figures and the best sellers on one board.", "我把关键指标和热销商品放到一个看板里。"),
      ),
      call("board_publish", { mode: "create", ...place, markdown: salesOverview(name, say) }),
    ];
  }
  // There is no group when an existing node was filled. The Chinese sentence needs its own word
  // for "in" there, the English one nothing.
  const where = group ? say(` under “${group}”`, `的“${group}”下`) : say("", "中");
  return [
    answer(
      say(
        `I published **${name}**. You'll find it in your analysis boards${where}. _Its figures are samples._`,
        `**${name}** 已发布，可以在分析看板${where}找到。_其中的数字为示例数据。_`,
      ),
    ),
  ];
};

/**
 * Decides the name, the group to tell the user and the arguments that place the board. A node that
 * can have children gets the new board under it, an empty node without that ability is filled and
 * keeps its name, and in any other case the board goes to the group "Reports".
 */
function placeIn(nodes: ToldBoard[], { input, say }: Scene) {
  const title = say("Sales overview", "销售总览");
  let name = title;
  // Names are compared across the whole tree, not just within one group. With "Sales overview" and
  // "Sales overview 2" taken, the result is "Sales overview 3".
  for (let number = 2; nodes.some((node) => node.name === name); number++) name = `${title} ${number}`;

  // Only the latest user message counts, so a node pointed at earlier in the chat has no effect.
  const parts = input.messages.findLast(({ role }) => role === "user")?.parts;
  const locator = parts?.find((part) => part.type === "bi-dashboard-ref")?.locator;
  const target = nodes.find(({ nodeId }) => nodeId === locator);
  if (target?.canHaveChildren) return { name, group: target.name, place: { name, targetNodeId: target.nodeId } };
  // On the last level nothing fits under a node, so an empty one becomes the board.
  if (target && !target.hasPublishedContent) return { name: target.name, place: { targetNodeId: target.nodeId } };
  // Reached when the user pointed at nothing, at a node that is not in the listing, or at a
  // published board on the last level. The group is given by name, so its id need not be known.
  const group = say("Reports", "报表");
  return { name, group, place: { name, parentPathSegments: [group] } };
}

/**
 * The heading takes the name from placeIn, so it matches the node even when that has a number or
 * is an older one.
 */
const salesOverview = (name: string, say: InBothLanguages) =>
  say(
    `# ${name}

_Sample figures for the last seven days._

## Key figures

- **Revenue**: 54,680 USD
- **Orders**: 1,540
- **Ad cost of sales**: 18%

## Best sellers

| Product | Units | Revenue (USD) |
| --- | ---: | ---: |
| Steel kettle | 612 | 24,480 |
| Chef's knife | 388 | 19,400 |
| Bamboo tray | 540 | 10,800 |

## What to watch

The stock of the **steel kettle** and the **chef's knife** lasts less than three weeks.
`,
    `# ${name}

_近七天的示例数据。_

## 关键指标

- **销售额**：54,680 美元
- **订单**：1,540
- **广告花费占比**：18%

## 热销商品

| 商品 | 件数 | 销售额（美元） |
| --- | ---: | ---: |
| 不锈钢水壶 | 612 | 24,480 |
| 主厨刀 | 388 | 19,400 |
| 竹托盘 | 540 | 10,800 |

## 需要关注

**不锈钢水壶**和**主厨刀**的库存不足三周。
`,
  );
