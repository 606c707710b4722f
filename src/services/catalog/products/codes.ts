// SKUs and barcodes for products whose maker typed none.
import { localDateString } from '#lib/dates.ts';
import { newSyncUuid, randomBase36 } from '#lib/ids.ts';
import { nowMs } from '#lib/time.ts';

const MAX_ATTEMPTS = 8;
/**
 * A longer SKU gets a shorter prefix and is not cut at the end, so a long size can still exceed
 * this: COO-12.5KG-7QX has 14 characters.
 */
const LONGEST_SKU = 12;
/**
 * Runs on upper-case text. Number and unit are separate groups, so joining them drops the space:
 * "250 G" gives 250G.
 */
const SIZE = /(\d+(?:\.\d+)?)\s*(ML|G|KG|L|MG|OZ|LB)/;

interface Allocation {
  isTaken(code: string): boolean | Promise<boolean>;
  maxAttempts?: number;
}

/** Codes are read aloud and printed on labels. Shito, butter, cumin and assorted biscuits begin with some of these. */
const RUDE =
  /ANAL|ANUS|ARSE|ASS|BITCH|BOOB|BUTT|COCK|COON|CRAP|CUM|CUNT|DICK|ETWE|FAG|FART|FUC|FUK|HOMO|KIKE|KOTE|NAZI|NIG|PENIS|PISS|POO|PORN|PUSS|RAPE|SEX|SHAG|SHIT|SLUT|TIT|TWAT|TWE|WANK|WHOR/;

/**
 * Dashes go first, because a word can form across them: "Butter tea" would give BUT-TE.
 */
const isRude = (code: string): boolean => RUDE.test(code.replaceAll('-', ''));

/** What chance has put together, chance takes apart. */
function politely(make: () => string): string {
  let code = make();
  // The limit ends the loop when new random characters don't help; the last code is then returned
  // as it is.
  for (let attempt = 0; isRude(code) && attempt < 100; attempt++) code = make();
  return code;
}

const randomCharacters = (length: number) => randomBase36(length).toUpperCase();

const hexOf = (text: string) => text.replaceAll('-', '').toUpperCase();

/**
 * 9 March 2026 goes from 26-03-09 to 090326.
 */
export const formatDdMmYy = (date = new Date(nowMs())): string =>
  localDateString(date).slice(2).split('-').reverse().join('');

/** The first block of eight hexadecimal digits with a letter in it, so that no code looks like a maker's own. */
export const pickMixedHexSlice = (text: string): string | null =>
  hexOf(text)
    .match(/.{8}/g)
    ?.find((block) => /^[0-9A-F]+$/.test(block) && /[A-F]/.test(block)) ?? null;

export function generateBarcode({ uuid, now }: { uuid?: string; now?: Date } = {}): string {
  const spare = newSyncUuid();
  // If neither uuid has a block with a letter, the first eight digits of the spare are used. With
  // the date, the code has 14 characters.
  const slice = pickMixedHexSlice(uuid ?? newSyncUuid()) ?? pickMixedHexSlice(spare) ?? hexOf(spare).slice(0, 8);
  return slice + formatDdMmYy(now);
}

export const collapseSkuDashes = (text: string): string => text.replace(/-+/g, '-').replace(/^-|-$/g, '');

/** "Rice (1kg)" becomes RICE-1KG-7QX. */
export function generateSKU(name?: string | null): string {
  const text = name?.trim().toUpperCase();
  // Cutting the first four base-36 digits of the clock keeps the ones that change fastest.
  if (!text) return politely(() => `P-${nowMs().toString(36).toUpperCase().slice(4)}${randomCharacters(3)}`);
  const size = SIZE.exec(text)?.slice(1).join('') ?? '';
  // The size is removed first so that it doesn't count as a word. Punctuation vanishes without
  // leaving a space, so "T-shirt" is the single word TSHIRT.
  const [first, second] =
    text
      .replace(SIZE, '')
      .replace(/[^A-Z0-9\s]/g, '')
      .match(/\S+/g) ?? [];
  let prefix = first && second ? `${first.slice(0, 3)}-${second.slice(0, 2)}` : (first?.slice(0, 4) ?? 'PRD');
  // This ends at the latest with an empty prefix, which matches nothing.
  while (isRude(prefix)) prefix = prefix.slice(0, -1);
  const skuWith = (prefix: string) => politely(() => collapseSkuDashes([prefix, size, randomCharacters(3)].join('-')));
  const sku = skuWith(prefix);
  // COO-OI-1L-7QX has 13 characters. Its prefix is cut to "COO-", and the doubled dash collapses,
  // giving the form COO-1L-7QX.
  return sku.length > LONGEST_SKU ? skuWith(prefix.slice(0, 4)) : sku;
}

async function firstFree(make: () => string, { isTaken, maxAttempts = MAX_ATTEMPTS }: Allocation) {
  for (let attempt = 0; attempt < maxAttempts; attempt += 1) {
    const code = make();
    if (!(await isTaken(code))) return code;
  }
  return null;
}

export async function allocateUniqueBarcode(options: Allocation & { uuidFactory?: () => string; now?: Date }) {
  const make = () => generateBarcode({ uuid: options.uuidFactory?.(), now: options.now });
  // After the last attempt, an X, which is no hexadecimal digit, is added, and `isTaken` is not
  // asked again.
  return (await firstFree(make, options)) ?? `${make()}X`;
}

export async function allocateUniqueSku(options: Allocation & { name?: string | null }): Promise<string> {
  const make = () => generateSKU(options.name);
  // The longer code is checked as a whole, since the added characters can form a word with those
  // before them.
  return (await firstFree(make, options)) ?? politely(() => `${make()}-${randomCharacters(4)}`);
}
