/*
 * Builds the short texts and picks the badge tones for the rep book's table and cards.
 */
import { phoneText } from '#lib/phone.ts';
import { counted } from '#lib/quantity.ts';
import { dotted, firstText } from '#lib/values.ts';
import { firstNameOf } from '#services/customers/books/labels.ts';
import type { BookRow } from '#services/customers/books/rows.ts';

export const coveringLine = (repName: string | null): string | null =>
  firstText(repName) && `Cover: ${firstNameOf(repName)}`;

/**
 * A named covering rep takes the owner's place in the line; without one, the owner's first name
 * stands there.
 */
export const mobileOwnerCoverSubtitle = (row: BookRow): string =>
  dotted(phoneText(row.phone), coveringLine(row.coverRepName) ?? firstNameOf(row.ownerName), row.area);

/**
 * Null for 0, NaN or a negative count, so the caller picks what to show instead.
 */
export const ordersCountLabel = (count: number): string | null =>
  Number.isFinite(count) && count > 0 ? counted(count, 'order') : null;

export const repCustomersOwnerBadgeTone = ({ ownerUserId }: BookRow) => (ownerUserId ? 'primary' : 'neutral');

export const repCustomersDueTone = (dueCents: number) => (dueCents > 0 ? 'danger' : 'neutral');

export const repCustomersMetaTitle = (count: number): string => counted(count, 'customer').toUpperCase();
