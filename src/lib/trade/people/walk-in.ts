import { isFlagOn, statusWord } from '../../values.ts';

export const WALK_IN_CUSTOMER_NAME = 'Walk-in Customer';

const WALK_IN_NAMES = ['walk-in customer', 'walk-in', 'walk-in / unassigned', 'unknown customer'];

export const isWalkInCustomerName = (name: unknown): boolean => WALK_IN_NAMES.includes(statusWord(name));

export const isWalkInCustomer = (customer: { is_default?: unknown; name?: unknown } | null | undefined): boolean =>
  isFlagOn(customer?.is_default) || isWalkInCustomerName(customer?.name);
