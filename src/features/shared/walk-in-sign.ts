import { isWalkInCustomerName } from '#lib/trade/people/walk-in.ts';
import type { IconName } from '#ui/index.ts';

/** Who just walked in has no name to take initials from. */
export const walkInSign = (customerName: string | null | undefined): IconName | undefined =>
  !customerName || isWalkInCustomerName(customerName) ? 'walk-outline' : undefined;
