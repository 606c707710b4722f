/** Quantities are real numbers; four decimals keep 0.1 + 0.2 kg at 0.3. */
export const roundQuantity = (quantity: number): number => Math.round(quantity * 1e4) / 1e4;

/** Sums of fractions, as of kilograms, free of binary dust: 0.3 - 0.1 - 0.1 - 0.1 is 0. Far finer than what is shown. */
export const withoutDust = (quantity: number): number => Math.round(quantity * 1e6) / 1e6 + 0;

export const isWholeQuantity = (quantity: number): boolean => Math.abs(quantity - Math.round(quantity)) < 1e-9;

/** So many of a pack of `size` come out whole: 1.5 of a dozen are 18 pieces. */
export const isWholeInPacks = (quantity: number, size: number): boolean => isWholeQuantity(quantity * size);

/** Taking so many from a stock of whole units breaks none. Half a tin that lies there may leave. */
export const splitsNoUnit = (quantity: number, stock: number): boolean =>
  isWholeQuantity(quantity) || isWholeQuantity(stock - quantity);

/** Written alike for one and for many. */
const WITHOUT_PLURAL = /^(kg|g|mg|lb|oz|l|cl|ml|m|cm|mm|ft|in|each|ea|doz|dozen)$/i;

/** As it stands behind `count`: 1 box, -1 box, 5 boxes. */
export function nounFor(count: number, noun: string): string {
  if (Math.abs(count) === 1 || /s$/i.test(noun) || WITHOUT_PLURAL.test(noun)) return noun;
  return /(x|ch|sh)$/i.test(noun) ? `${noun}es` : `${noun}s`;
}

/** Likewise a unit's name: 2.5 cartons, 3 pcs, 2 kg. A short form, which lacks small vowels, takes no s: 2 ctn. */
export const unitNameFor = (count: number, name: string): string =>
  /[aeiou]/.test(name) ? nounFor(count, name) : name;

/** At most three decimals, and no zeros at the end. */
export const quantityText = (quantity: number): string => String(Number(quantity.toFixed(3)));

/** How much more or less: "+5", "−2.5". */
export const changeText = (change: number): string => `${change < 0 ? '−' : '+'}${quantityText(Math.abs(change))}`;

const grouped = new Intl.NumberFormat('en', { maximumFractionDigits: 3 });

/** A number to read: 1,234.5 */
export const numberText = (value: number): string => grouped.format(value);

/** "1 item", "1,200 items". */
export const counted = (count: number, noun: string): string => `${numberText(count)} ${nounFor(count, noun)}`;

/** For a narrow place: neither "38 olonkas · 1.25 kg" nor a name such as "Powder 100 g" parts a figure from its unit. */
export const withUnbrokenFigures = (text: string): string => text.replaceAll(/(\d) /g, '$1\u00a0');
