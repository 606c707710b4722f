const encoder = new TextEncoder();

/** Writes it as UTF-8 and returns the number of bytes. There must be room for three a character. */
export function writeText(text: string, to: Uint8Array, at: number): number {
  // Most texts are ids and times, which are copied by hand several times faster than the encoder is called.
  let bits = 0;
  for (let index = 0; index < text.length; index++) {
    const code = text.charCodeAt(index);
    to[at + index] = code;
    bits |= code;
  }
  return bits < 0x80 ? text.length : encoder.encodeInto(text, to.subarray(at)).written;
}
