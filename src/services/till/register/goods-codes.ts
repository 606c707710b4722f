// Whose code it is, at once and from memory: for a key that must not wait for an answer.
import { findByCode } from '#lib/barcode.ts';

type Goods = readonly { name: string; barcode: string | null; sku: string | null }[];

let readGoods = (): Goods => [];

/** The register's catalog, once it is loaded. */
export function answerCodesFrom(read: () => Goods): void {
  readGoods = read;
}

export const goodsWithCode = (code: string): string | null => findByCode(readGoods(), code)?.name ?? null;
