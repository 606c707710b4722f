/** Quantities are real numbers; four decimals keep 0.1 + 0.2 kg at 0.3. */
export const roundQuantity = (quantity: number): number => Math.round(quantity * 1e4) / 1e4;

export const isWholeQuantity = (quantity: number): boolean => Math.abs(quantity - Math.round(quantity)) < 1e-9;
