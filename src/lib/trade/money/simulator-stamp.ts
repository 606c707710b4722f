// The E-VAT simulator's stamps. The till prints them before the cloud has heard of the sale, so both make them up alike.
import { firstText } from '../../values.ts';

interface Document {
  id?: string | null;
  invoice_number?: string | null;
  sale_id?: string | null;
  return_id?: string | null;
  credit_note_id?: string | null;
}

/** What it is about comes first: the till knows that before there is a document. */
export const simulatorSeedOf = ({ credit_note_id, return_id, sale_id, id, invoice_number }: Document): string =>
  firstText(credit_note_id, return_id, sale_id, id, invoice_number) ?? 'simulator-preview';

/** 64 hexadecimal digits from two FNV-1a hashes of the seed. */
export function hashSeedHex(seed: string): string {
  const PRIME = 16777619;
  let a = 2166136261;
  let b = a;
  for (let at = 0; at < seed.length; at++) {
    a = Math.imul(a ^ seed.charCodeAt(at), PRIME);
    b = Math.imul(b ^ (seed.charCodeAt(at) + 97 * (at + 1)), PRIME);
  }
  const digits = [a, b, a ^ b, a + b].map((word) => (word >>> 0).toString(16).padStart(8, '0'));
  return digits.join('').repeat(2).toUpperCase();
}

/** A stamp that looks complete, and is the same each time for one seed. */
export function synthesizeSimulatorEvatFields(seed: string) {
  const hex = hashSeedHex(seed);
  const groups = (from: number, count: number, size: number) =>
    Array.from({ length: count }, (_, at) => hex.slice(from + at * size, from + (at + 1) * size));
  return {
    sdc_id: `E${hex.slice(0, 9)}`,
    receipt_number: [hex.slice(9, 14), hex.slice(14, 18), hex.slice(18, 21)].join('-'),
    internal_data: groups(12, 7, 4).join('-'),
    signature: groups(20, 4, 4).join('-'),
    mrc: groups(36, 6, 2).join(':'),
    qr_payload: `SIMULATOR:${seed}:${hex.slice(0, 16)}`,
  };
}
