/**
 * Small checks and conversions for values of unknown type, such as data from outside the program;
 * a value that doesn't fit gives false, an empty value or null.
 */
export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

export const asRecord = (value: unknown): Record<string, unknown> => (isRecord(value) ? value : {});

export const asText = (value: unknown): string => (typeof value === 'string' ? value : '');

/**
 * Refuses NaN, the infinities and numeric text such as "5", with no conversion.
 */
export const isNumber = (value: unknown): value is number => Number.isFinite(value);

export const isWebAddress = (value: unknown): value is string => /^https?:\/\//i.test(asText(value));

export const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error));

/** A buffer, or a list of numbers each taken modulo 256; null for anything else. */
export function toBytes(data: unknown): Buffer | null {
  // So 256 becomes 0 and -1 becomes 255. An empty list gives an empty buffer, not null.
  return data instanceof Uint8Array || (Array.isArray(data) && data.every(isNumber)) ? Buffer.from(data) : null;
}
