/*
 * Plays a turn that writes a small sales report as eight files of different kinds. All contents
 * derive from one list of daily orders, so the chart, the table and the texts agree. The first
 * pass sends all the writes together, and the next one counts those that succeeded. The PNG and
 * the PDF are built here byte by byte.
 */
import { join } from "node:path";
import { encodePalettePng } from "@korvane/files";
import { answer, call, remark, type Scenario } from "./Scene.ts";

const SALES = [42, 55, 48, 71, 64, 90, 83];

export const files: Scenario = ({ input, results, say }) => {
  if (results.length > 0) {
    const written = results.filter(({ ok }) => ok).length;
    return [answer(say(`The report is ready, in ${written} files.`, `报告已完成，共 ${written} 个文件。`))];
  }
  const title = say("Weekly sales", "每周销售");
  // Gives 453. Without a start value, reduce would throw on an empty list.
  const total = SALES.reduce((sum, orders) => sum + orders);
  const summary = say(`${total} orders in seven days.`, `七天共 ${total} 个订单。`);
  const contents: Record<string, string | Buffer> = {
    "sales-chart.png": barChartPng(),
    "orders.csv": `${say("day,orders", "日期,订单数")}\n${SALES.map((orders, day) => `${day + 1},${orders}\n`).join("")}`,
    "summary.md": `# ${title}\n\n${summary}\n`,
    "report.pdf": onePagePdf(`Weekly sales: ${total} orders in seven days`),
    "report.html": `<!doctype html><meta charset="utf-8"><title>${title}</title><h1>${title}</h1><p>${summary}</p><img src="sales-chart.png" alt="">\n`,
    "figures.json": `${JSON.stringify({ orders: SALES, total }, null, 2)}\n`,
    "notes.txt": `${summary}\n`,
    "average.py": `orders = ${JSON.stringify(SALES)}\nprint(sum(orders) / len(orders))\n`,
  };
  return [
    remark(say("I'll write the report and its data.", "我来生成报告和相关数据。")),
    ...Object.entries(contents).map(([name, content]) => {
      const path = join(input.outputFolder, name);
      // Text goes as it is, while a Buffer has to travel as base64 and say so.
      if (typeof content === "string") return call("write", { path, content });
      return call("write", { path, content: content.toString("base64"), encoding: "base64" });
    }),
  ];
};

function barChartPng(): Buffer {
  const [barWidth, height] = [60, 200];
  // Seven days of 60 pixels make 420.
  const width = SALES.length * barWidth;
  // Each row is a filter byte and then one palette index for each pixel.
  const rows = Array.from({ length: height }, (_, y) => {
    // Each bar is 40 pixels wide with 10 free on both sides, and two pixels high for each order.
    // The first day's 42 orders fill the lowest 84 rows, from y = 116 on. A day above 100 orders
    // would be cut off at the top.
    const isBar = (x: number) =>
      x % barWidth >= 10 && x % barWidth < 50 && height - y <= 2 * (SALES[Math.floor(x / barWidth)] ?? 0);
    return Buffer.from([0, ...Array.from({ length: width }, (_, x) => Number(isBar(x)))]);
  });
  return encodePalettePng(width, height, "fffffff97316", Buffer.concat(rows));
}

/**
 * The line is put into a PDF string without escaping, so it must not hold backslashes or unpaired
 * parentheses. It must also be ASCII, because the lengths and offsets below count characters where
 * PDF counts bytes.
 */
function onePagePdf(line: string): Buffer {
  const drawing = `BT /F1 18 Tf 72 760 Td (${line}) Tj ET`;
  const objects = [
    "<< /Type /Catalog /Pages 2 0 R >>",
    "<< /Type /Pages /Kids [3 0 R] /Count 1 >>",
    "<< /Type /Page /Parent 2 0 R /MediaBox [0 0 595 842] /Contents 4 0 R /Resources << /Font << /F1 5 0 R >> >> >>",
    `<< /Length ${drawing.length} >>\nstream\n${drawing}\nendstream`,
    "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>",
  ];
  let pdf = "%PDF-1.4\n";
  // Each entry of this table must take exactly 20 bytes, which is why a space stands before the
  // line break.
  let table = `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n`;
  for (const [index, object] of objects.entries()) {
    // The offset has to be noted before the object is appended. The first object starts right
    // after the nine bytes of the header, at 0000000009.
    table += `${String(pdf.length).padStart(10, "0")} 00000 n \n`;
    pdf += `${index + 1} 0 obj\n${object}\nendobj\n`;
  }
  // The table follows the objects directly, so the length of the objects' part is also the table's
  // offset.
  return Buffer.from(
    `${pdf}${table}trailer\n<< /Size ${objects.length + 1} /Root 1 0 R >>\nstartxref\n${pdf.length}\n%%EOF\n`,
  );
}
