// The words for who looks after a customer.
import { type PersonNames, personName } from '#lib/trade/people/person-name.ts';
import { firstText } from '#lib/values.ts';
import type { Customer } from '../types.ts';

export const CUSTOMER_COVER_BADGE = 'Cover';
export const CUSTOMER_UNCLAIMED_BADGE = 'Unclaimed';
export const STORE_POOL_LABEL = 'Store pool';
export const UNNAMED_REP = 'Sales Rep';

type Text = string | null | undefined;

export const ownerDisplayName = (user: PersonNames | null | undefined): string => personName(user) ?? UNNAMED_REP;

/**
 * The id decides, not the name: an owner whose user row is missing reads 'Sales Rep', and only a
 * customer without an owner reads 'Store pool'.
 */
export const ownerDisplayOrPool = (ownerUserId: Text, user: PersonNames | null | undefined): string =>
  ownerUserId ? ownerDisplayName(user) : STORE_POOL_LABEL;

/**
 * 'Ama Rep' gives 'Ama'. Without a name it is 'Sales Rep', cut to no first word.
 */
export const firstNameOf = (name: Text): string => firstText(name)?.split(/\s+/)[0] ?? UNNAMED_REP;

export const coveringChipLabel = (name: Text): string => `Covering ${firstText(name) ?? UNNAMED_REP}`;

export const recruitingSummaryLabel = (recruited: number, book: number): string =>
  `Recruited ${recruited} · Book ${book}`;

/**
 * The town wins over the address; null means that neither is known.
 */
export const territoryLabel = (place: { town?: Text; address?: Text }): string | null =>
  firstText(place.town, place.address);

/** What a Sales Rep should still find out about this customer. */
export function customerMissingDataLabels(
  customer: Partial<Pick<Customer, 'phone' | 'address' | 'town' | 'latitude' | 'longitude'>>,
): string[] {
  // The labels keep this order. Both coordinates must be finite numbers, so a latitude of 0 counts
  // as known, while one missing value is enough for 'No GPS'.
  return [
    !firstText(customer.phone) && 'No phone',
    !territoryLabel(customer) && 'No address',
    ![customer.latitude, customer.longitude].every(Number.isFinite) && 'No GPS',
  ].filter((label) => label !== false);
}
