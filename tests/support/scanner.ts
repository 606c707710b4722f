// Reads a printed code as a scanner would, from the dots on the paper.
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { prepareZXingModule, readBarcodes } from 'zxing-wasm/reader';

const wasm = readFileSync(createRequire(import.meta.url).resolve('zxing-wasm/reader/zxing_reader.wasm'));
prepareZXingModule({ overrides: { wasmBinary: Uint8Array.from(wasm).buffer } });

export async function scan(rows: readonly (readonly (boolean | number)[])[]): Promise<string | undefined> {
  const data = Uint8ClampedArray.from(rows.flatMap((row) => row.flatMap((dot) => Array(4).fill(dot ? 0 : 255))));
  const image = { width: rows[0]?.length, height: rows.length, data };
  return (await readBarcodes(image as ImageData))[0]?.text;
}
