/** Writes values as messages of the desktop's bus hold them: little-endian, each at a multiple of its size. */
export class MessageBody {
  readonly #bytes: number[] = [];

  bytes(): Buffer {
    return Buffer.from(this.#bytes);
  }

  raw(...bytes: number[]): this {
    this.#bytes.push(...bytes);
    return this;
  }

  align(size: number): this {
    while (this.#bytes.length % size > 0) this.#bytes.push(0);
    return this;
  }

  number(value: number): this {
    return this.align(4).raw(...littleEndian(value));
  }

  /** Texts can't hold NUL. */
  text(value: string): this {
    const bytes = Buffer.from(value.replaceAll("\0", ""));
    return this.number(bytes.length).raw(...bytes, 0);
  }

  signature(value: string): this {
    return this.raw(value.length, ...Buffer.from(value), 0);
  }

  /** Its length comes first, without the gap before the first item. */
  list(itemSize: number, write: () => void): this {
    this.number(0);
    const lengthAt = this.#bytes.length - 4;
    const start = this.align(itemSize).#bytes.length;
    write();
    this.#bytes.splice(lengthAt, 4, ...littleEndian(this.#bytes.length - start));
    return this;
  }
}

const littleEndian = (value: number) => [0, 8, 16, 24].map((shift) => (value >>> shift) & 0xff);
