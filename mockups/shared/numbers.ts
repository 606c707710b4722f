// The design pages count in decimal cedis, as typed.

/** The number at the start of the text; 0 when there is none. */
export const leading = (text: string): number => {
  const number = Number.parseFloat(text);
  return Number.isFinite(number) ? number : 0;
};

export const amount = (text: string): number => leading(text.replaceAll(',', ''));

export const whole = (text: string): number => Math.trunc(amount(text));

export const money = (value: number): string =>
  Number(value.toFixed(2)).toLocaleString('en-US', { minimumFractionDigits: 2 });

export const cedis = (value: number): string => `GH₵${money(value)}`;

export const roundCedis = (value: number): string => cedis(value).replace(/\.00$/, '');

export function computeMargin(sell: number, cost: number): { profit: number; percent: number } | null {
  // 3.00 less 5% is a hair under 2.85, which is no loss.
  const profit = Number((sell - cost).toFixed(6));
  return sell > 0 && cost > 0 ? { profit, percent: (profit / sell) * 100 } : null;
}

export const signedPercent = (percent: number): string => `${percent < 0 ? '' : '+'}${percent.toFixed(2)}%`;

/** The price of a pack that follows its base unit, as it stands in a field. */
export const autoAmt = (base: string, quantity: string): string | null =>
  amount(base) > 0 && amount(quantity) > 0 ? money(amount(base) * amount(quantity)) : null;

export function plural(name: string): string {
  const word = name.trim() || 'item';
  return /s$/i.test(word) ? word : `${word}s`;
}

export const sameName = (a: string, b: string): boolean => a.trim().toLowerCase() === b.trim().toLowerCase();
