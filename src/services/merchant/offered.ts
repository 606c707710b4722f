// Offered to callers to come.

import { plainAmount } from '#lib/money.ts';

/** ₵12.50, and USD 12.50 in a business that reckons in dollars; null without an amount. */
export function formatCatalogPreviewPrice(cents: number | null | undefined, currency?: string | null): string | null {
  if (typeof cents !== 'number' || !Number.isFinite(cents)) return null;
  const code = currency?.trim().toUpperCase() || 'GHS';
  return `${code === 'GHS' ? '₵' : `${code} `}${plainAmount(cents)}`;
}
