/*
 * Builds a PDF by hand, byte for byte, from drawing operators and optional JPEG scans. The objects
 * are collected first, then written one after another while their byte offsets are noted for the
 * cross-reference table at the end. `pdfText` makes operators that fit the document's font and can
 * go into a page's content.
 */
import { writeFileSync } from "node:fs";

export interface PdfPageParts {
  /** Drawing operators. */
  content: string;
  /** A JPEG that they can draw as /Scan. */
  scan?: { jpeg: Buffer; width: number; height: number };
}

/** An A4 document. Its font /F1 is Chinese, and not in the file: text is written as UTF-16 in hex. */
export function writePdf(path: string, pages: PdfPageParts[]): void {
  const objects: Buffer[] = [];
  // An object's number is its place in the list, so fixed references such as "2 0 R" depend on the
  // order of the calls. A stream's length goes into its dictionary: "<<>>" with 5 bytes becomes
  // "<</Length 5>>".
  const add = (body: string, stream?: string | Buffer) => {
    const data = Buffer.from(stream ?? "");
    objects.push(
      stream === undefined
        ? Buffer.from(body)
        : Buffer.concat([
            Buffer.from(`${body.replace(/>>$/, `/Length ${data.length}>>`)}\nstream\n`),
            data,
            Buffer.from("\nendstream"),
          ]),
    );
    return `${objects.length} 0 R`;
  };
  // Objects 1 to 5 are the catalog, the page tree and the font. Each page then takes three: the
  // second page is 9, its content 10 and its image 11.
  const firstPage = 6;
  const pageNumbers = pages.map((_page, index) => `${firstPage + index * 3} 0 R`);
  add("<</Type/Catalog/Pages 2 0 R>>");
  add(`<</Type/Pages/Count ${pages.length}/Kids[${pageNumbers.join(" ")}]>>`);
  add("<</Type/Font/Subtype/Type0/BaseFont/STSong-Light/Encoding/UniGB-UCS2-H/DescendantFonts[4 0 R]>>");
  add(
    "<</Type/Font/Subtype/CIDFontType0/BaseFont/STSong-Light/CIDSystemInfo<</Registry(Adobe)/Ordering(GB1)/Supplement 4>>/FontDescriptor 5 0 R/DW 1000>>",
  );
  add(
    "<</Type/FontDescriptor/FontName/STSong-Light/Flags 6/FontBBox[-25 -254 1000 880]/ItalicAngle 0/Ascent 880/Descent -120/CapHeight 880/StemV 93>>",
  );
  for (const [index, { content, scan }] of pages.entries()) {
    const number = firstPage + index * 3;
    add(
      `<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]/Contents ${number + 1} 0 R/Resources<</Font<</F1 3 0 R>>/XObject<</Scan ${number + 2} 0 R>>>>>>`,
    );
    add("<<>>", content);
    // A page without a scan still gets an image object, an empty one, or the numbering in threes
    // would break.
    const { width = 1, height = 1, jpeg = "" } = scan ?? {};
    add(
      `<</Type/XObject/Subtype/Image/Width ${width}/Height ${height}/ColorSpace/DeviceRGB/BitsPerComponent 8/Filter/DCTDecode>>`,
      jpeg,
    );
  }

  const parts = [Buffer.from("%PDF-1.7\n")];
  // The length of the header in bytes, line break included. After the loop the offset is where the
  // table starts, which `startxref` needs.
  let offset = 9;
  const offsets = objects.map((object, index) => {
    const whole = Buffer.concat([Buffer.from(`${index + 1} 0 obj\n`), object, Buffer.from("\nendobj\n")]);
    parts.push(whole);
    offset += whole.length;
    return offset - whole.length;
  });
  // An entry must be exactly 20 bytes long, hence the padding and the space before the line break.
  const entries = offsets.map((it) => `${String(it).padStart(10, "0")} 00000 n \n`).join("");
  parts.push(
    Buffer.from(
      `xref\n0 ${objects.length + 1}\n0000000000 65535 f \n${entries}trailer\n<</Size ${objects.length + 1}/Root 1 0 R>>\nstartxref\n${offset}\n%%EOF`,
    ),
  );
  writeFileSync(path, Buffer.concat(parts));
}

/** A line of text in the document's font; both places count from the lower left corner. */
export function pdfText(text: string, x: number, y: number, size = 24): string {
  // The font's encoding reads the high byte first, and Node writes the low one first: "A" has to
  // become 0041, not 4100.
  const utf16 = Buffer.from(text, "utf16le").swap16().toString("hex");
  return `BT /F1 ${size} Tf ${x} ${y} Td <${utf16}> Tj ET\n`;
}
