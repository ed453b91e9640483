/*
 * Assembles an xlsx archive in memory from XML strings, with one sheet whose only row holds the
 * caller's cells. Each entry of `formats` becomes a cell style, and the parts are then zipped
 * under their paths. The cells are inserted as raw XML, so they must already be valid markup.
 */
import { CFB } from "@e965/xlsx";

/** A workbook as scripts write them: `cells` are the cells of one row, `formats` the codes that their styles 1, 2, … use. */
export function writeScriptedWorkbook(cells: string, formats: (string | number)[] = []): Uint8Array<ArrayBuffer> {
  // A number is used as a format id directly and defines nothing; a string is defined under 164
  // plus its index. For [14, "0.00"] only id 165 is defined.
  const named = formats.map((format, index) => (typeof format === "number" ? "" : numFmt(164 + index, format)));
  // The ids must be derived as above, or a style would point to an undefined format. A plain style
  // 0 precedes these in `cellXfs`, so the first is style 1.
  const styles = formats.map(
    (format, index) => `<xf numFmtId="${typeof format === "number" ? format : 164 + index}"/>`,
  );
  const parts = {
    "[Content_Types].xml": `<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types">
      <Override PartName="/xl/workbook.xml" ContentType="${SPREADSHEET}.sheet.main+xml"/>
      <Override PartName="/xl/styles.xml" ContentType="${SPREADSHEET}.styles+xml"/>
      <Override PartName="/xl/worksheets/sheet1.xml" ContentType="${SPREADSHEET}.worksheet+xml"/></Types>`,
    "xl/workbook.xml": `<workbook xmlns="${MAIN}" xmlns:r="${OFFICE}">
      <sheets><sheet name="Orders" sheetId="1" r:id="rId1"/></sheets><calcPr fullCalcOnLoad="1"/></workbook>`,
    "xl/_rels/workbook.xml.rels": `<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">
      <Relationship Id="rId1" Type="${OFFICE}/worksheet" Target="worksheets/sheet1.xml"/></Relationships>`,
    "xl/styles.xml": `<styleSheet xmlns="${MAIN}"><numFmts>${named.join("")}</numFmts>
      <cellXfs><xf numFmtId="0"/>${styles.join("")}</cellXfs></styleSheet>`,
    "xl/worksheets/sheet1.xml": `<worksheet xmlns="${MAIN}"><sheetData><row r="1">${cells}</row></sheetData></worksheet>`,
  };
  const archive = CFB.utils.cfb_new();
  for (const [name, xml] of Object.entries(parts)) CFB.utils.cfb_add(archive, `/${name}`, Buffer.from(xml));
  return Uint8Array.from(CFB.write(archive, { fileType: "zip", type: "buffer" }));
}

const MAIN = "http://schemas.openxmlformats.org/spreadsheetml/2006/main";
const OFFICE = "http://schemas.openxmlformats.org/officeDocument/2006/relationships";
const SPREADSHEET = "application/vnd.openxmlformats-officedocument.spreadsheetml";

/**
 * An unescaped quote in the code would end the attribute early.
 */
function numFmt(id: number, code: string): string {
  return `<numFmt numFmtId="${id}" formatCode="${code.replaceAll('"', "&quot;")}"/>`;
}
