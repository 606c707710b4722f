// Offered to callers to come: balances summed up for a list, and a customer file taken as it is.

import { nonNegativeCents, wholeCents } from '#lib/money.ts';
import { holdsSearch } from '#lib/search.ts';
import { readBalance } from '#lib/trade/account-balance.ts';
import { normalizePaymentMethod } from '#lib/trade/payment-methods.ts';
import { sumBy } from '#lib/values.ts';
import type { ChequeBank } from './cheques/banks.ts';
import { creditStartsOn } from './collecting/payment-rules.ts';
import { selectCustomerImportRows } from './import/classify.ts';
import { applyCustomerMapping } from './import/mapped-rows.ts';
import { atOutlet, importCustomersBatch } from './import/save.ts';
import { sniffCustomerCsv } from './import/sniff.ts';
import { type CustomerMapping, validateCustomerMapping } from './import/targets.ts';
import { validateCustomerImportRows, validationOf } from './import/validate.ts';
import { customerBalancePillLabel } from './ledger/balance-words.ts';

export const filterBanksByQuery = (banks: readonly ChequeBank[], query: string): ChequeBank[] =>
  banks.filter(({ code, name }) => holdsSearch(query, name, code));

const MISSING_NAME =
  'Missing "Name" column in CSV. Use the template headers (Name, Phone, Email, …) or match a column to Name.';

export async function validateCustomersCsv(storeId: string, text: string, chosen?: CustomerMapping) {
  const file = sniffCustomerCsv(text);
  if ('error' in file) return validationOf(storeId, [], file.error);
  const mapping = chosen ?? file.suggestedMapping;
  const issue = validateCustomerMapping(mapping, file.headers).find(({ kind }) => kind !== 'coordinate_pair');
  if (issue) return validationOf(storeId, [], issue.kind === 'missing_name' ? MISSING_NAME : issue.message);
  return validateCustomerImportRows(storeId, applyCustomerMapping(file, mapping));
}

/** The ready rows of a file, by the mapping that its headers suggest. */
export async function importCustomersCsv(storeId: string, text: string) {
  const { outcomes, invalidRecords } = await validateCustomersCsv(storeId, text);
  const { success, failed } = await importCustomersBatch(atOutlet(storeId, selectCustomerImportRows(outcomes)));
  const errors = invalidRecords.map(({ row, error }) => `Row ${row}: ${error}`);
  return { success, failed: failed + invalidRecords.length, errors };
}

type Balance = number | null | undefined;

export const customerListStatusLabel = (balance: Balance, currencyCode: string): string =>
  wholeCents(balance) === 0 ? 'Settled' : customerBalancePillLabel(balance, currencyCode);

export const summarizeCustomerListBalances = (customers: readonly { credit_balance_cents?: Balance }[]) => ({
  owingCount: customers.filter((customer) => wholeCents(customer.credit_balance_cents) > 0).length,
  dueCents: sumBy(customers, (customer) => nonNegativeCents(customer.credit_balance_cents)),
  creditCents: sumBy(customers, (customer) => readBalance(customer.credit_balance_cents).storeCreditCents),
});

/** For a method as somebody typed or sent it: a stored one is simply 'cod'. */
export const isCodMethod = (method: string | null | undefined): boolean => normalizePaymentMethod(method) === 'cod';

export const isCodPaymentMethodName = isCodMethod;

export const isOnAccountMethod = (method: string | null | undefined): boolean =>
  normalizePaymentMethod(method) === 'on_account';

export const useCreditDefaultOn = creditStartsOn;
