// The older service's ways with text.
import { spread } from '../escpos/text.ts';

/**
 * The dots count towards `length`: 'Espresso beans' at 10 keeps 7 characters and becomes
 * 'Espress...'.
 */
export const truncate = (text: string, length: number): string =>
  text.length > length ? `${text.slice(0, length - 3)}...` : text;

/**
 * Cuts as well as fills, so a column is exactly `length` wide and the next one starts in its
 * place.
 */
export const padRight = (text: string, length: number): string => text.slice(0, length).padEnd(length);

export const padLeft = (text: string, length: number): string => text.slice(0, length).padStart(length);

/** Three columns: half the width, a fifth, and the rest. */
export function formatLine(name: string, quantity: string, amount: string, width: number): string {
  // Rounding goes to the last column: a width of 48 gives 24, 9 and 15.
  const [first, second] = [Math.floor(width / 2), Math.floor(width / 5)];
  return `${padRight(name, first)}${padRight(quantity, second)}${padLeft(amount, width - first - second)}\n`;
}

/**
 * Narrow paper keeps its last column free: 30 becomes 29, while 48 stays.
 */
export const formatTotalLine = (label: string, value: string, width: number): string =>
  spread(label, value, width <= 32 ? width - 1 : width);

/**
 * One character a byte keeps every code below 256, beyond which `btoa` throws.
 */
export const arrayBufferToBase64 = (buffer: ArrayBuffer): string =>
  btoa(Array.from(new Uint8Array(buffer), (code) => String.fromCharCode(code)).join(''));
