// Packs a text in which much repeats, such as rows of JSON, and gives it back without a trace. What the browser's own
// streams and decoders hand out stays in memory until the next full garbage collection: a hundred megabytes of it by then.

const SLOT_BITS = 14;
const SHORTEST_REPEAT = 6;
const BYTES_PER_PIECE = 1024;
const FIRST_BEYOND_ASCII = 0x80;

const decoder = new TextDecoder('utf-8', { ignoreBOM: true });

/** Where the texts that may come again were last seen, by a hash of their first four bytes. */
const seenAt = new Int32Array(1 << SLOT_BITS);

/** Seven bits a byte, the lowest first. Returns the place behind. */
function writeNumber(to: Uint8Array, at: number, number: number): number {
  let place = at;
  for (let rest = number; ; rest >>>= 7) {
    to[place++] = rest > 0x7f ? (rest & 0x7f) | 0x80 : rest;
    if (rest <= 0x7f) return place;
  }
}

/** Takes UTF-8. The result is a run of new bytes, the length and distance of what repeats behind it, the next run, … */
export function packText(bytes: Uint8Array): Uint8Array<ArrayBuffer> {
  // A repeat takes no more room than what it stands for, unless thousands of new bytes precede it.
  const packed = new Uint8Array(bytes.length + (bytes.length >> 10) + 16);
  let used = 0;
  let newFrom = 0;
  const writeNew = (end: number) => {
    used = writeNumber(packed, used, end - newFrom);
    for (let at = newFrom; at < end; at++) packed[used++] = bytes[at] as number;
  };

  seenAt.fill(-1);
  let at = 0;
  while (at + SHORTEST_REPEAT <= bytes.length) {
    const start =
      (bytes[at] as number) |
      ((bytes[at + 1] as number) << 8) |
      ((bytes[at + 2] as number) << 16) |
      ((bytes[at + 3] as number) << 24);
    const slot = Math.imul(start, 0x9e3779b1) >>> (32 - SLOT_BITS);
    const from = seenAt[slot] as number;
    seenAt[slot] = at;
    let length = 0;
    if (from >= 0) while (at + length < bytes.length && bytes[from + length] === bytes[at + length]) length++;
    if (length < SHORTEST_REPEAT) at++;
    else {
      writeNew(at);
      used = writeNumber(packed, writeNumber(packed, used, length), at - from);
      at += length;
      newFrom = at;
    }
  }
  writeNew(bytes.length);
  // Unlike a copy, this leaves no garbage behind.
  return new Uint8Array(packed.buffer.transfer(used));
}

/** `room` is overwritten, and must be as long as the text was. Returns the part of it that holds the text. */
export function unpackText(packed: Uint8Array, room: Uint8Array): Uint8Array {
  let at = 0;
  let used = 0;
  const readNumber = () => {
    let number = 0;
    for (let shift = 0; ; shift += 7) {
      const byte = packed[at++] as number;
      number |= (byte & 0x7f) << shift;
      if (byte < 0x80) return number;
    }
  };
  for (;;) {
    for (let count = readNumber(); count > 0; count--) room[used++] = packed[at++] as number;
    if (at >= packed.length) return room.subarray(0, used);
    const length = readNumber();
    const distance = readNumber();
    // Byte by byte, since a repeat may reach into itself.
    for (const end = used + length; used < end; used++) room[used] = room[used - distance] as number;
  }
}

/** Several times faster than spreading the bytes themselves. */
const codes: number[] = new Array(BYTES_PER_PIECE).fill(0);

export function decodeText(bytes: Uint8Array): string {
  let text = '';
  for (let at = 0, end = 0; at < bytes.length; at = end) {
    end = Math.min(at + BYTES_PER_PIECE, bytes.length);
    let bits = 0;
    for (let index = at; index < end; index++) {
      const byte = bytes[index] as number;
      codes[index - at] = byte;
      bits |= byte;
    }
    if (bits < FIRST_BEYOND_ASCII) {
      const count = end - at;
      text += String.fromCharCode.apply(null, count < codes.length ? codes.slice(0, count) : codes);
      continue;
    }
    // A piece must not end inside a character.
    while (((bytes[end] ?? 0) & 0xc0) === 0x80) end++;
    text += decoder.decode(bytes.subarray(at, end));
  }
  return text;
}
