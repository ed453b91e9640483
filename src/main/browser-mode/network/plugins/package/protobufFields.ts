/** The values of each field number, in order. */
export type ProtobufFields = Map<number, Buffer[]>;

const LENGTH_DELIMITED = 2;
/**
 * Five groups of 7 bits make 35, enough for a 32-bit length.
 */
const MAX_VARINT_BYTES = 5;

/** Takes fields of bytes only, which is all that a package's header has. */
export function parseProtobufFields(bytes: Buffer): ProtobufFields {
  const fields: ProtobufFields = new Map();
  let offset = 0;

  // Reads the lowest group first and moves the shared `offset`. The bytes 0x82 0xF1 0x04 give 2 +
  // 113 * 128 + 4 * 16384 = 80002, which as a key means field 10000 (80002 / 8) with wire type 2
  // (80002 % 8).
  function readVarint(): number {
    for (let value = 0, group = 0; group < MAX_VARINT_BYTES; group++) {
      const byte = bytes[offset++];
      if (byte === undefined) throw new Error("Truncated CRX3 field");
      // Arithmetic instead of shifts, because bitwise operators cut to 32 signed bits and a fifth
      // group can exceed them.
      value += (byte % 128) * 128 ** group;
      if (byte < 128) return value;
    }
    throw new Error("Invalid CRX3 field length");
  }

  while (offset < bytes.length) {
    const key = readVarint();
    const number = Math.floor(key / 8);
    if (key % 8 !== LENGTH_DELIMITED || number === 0) throw new Error("Invalid CRX3 field");
    const length = readVarint();
    // Checked first, as `subarray` would quietly return a shorter value.
    if (length > bytes.length - offset) throw new Error("Truncated CRX3 field");
    const values = fields.get(number) ?? [];
    values.push(bytes.subarray(offset, offset + length));
    fields.set(number, values);
    offset += length;
  }
  return fields;
}

export function singleField(fields: ProtobufFields, number: number): Buffer {
  const [value, another] = fields.get(number) ?? [];
  // An empty value is still a Buffer, hence truthy, and passes.
  if (!value || another) throw new Error("Missing or duplicate CRX3 field");
  return value;
}
