/*
 * Recognises the walk-in customer by the default flag or by name, in code and in SQL over one word
 * list.
 */
import { isFlagOn } from '../../values.ts';
import { wordGroup } from '../word-group.ts';

export const WALK_IN_CUSTOMER_NAME = 'Walk-in Customer';

/**
 * These must stay in lower case: a name is trimmed and lowered before the lookup.
 */
const WALK_IN_NAMES = wordGroup('walk-in customer', 'walk-in', 'walk-in / unassigned', 'unknown customer');

export const isWalkInCustomerName = (name: unknown): boolean => WALK_IN_NAMES.includes(name);

export const isWalkInCustomer = (customer: { is_default?: unknown; name?: unknown } | null | undefined): boolean =>
  isFlagOn(customer?.is_default) || isWalkInCustomerName(customer?.name);

/** SQL over a customer: the same. */
export const isWalkInSql = (row: string): string =>
  `(${row}.is_default IS 1 OR lower(trim(${row}.name)) IN ${WALK_IN_NAMES.list})`;
