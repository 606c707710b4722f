// Offered to callers to come: balances summed up for a list, a customer file taken as it is, the transfers of some, and
// amounts in pasted texts.

import { dollarsToCents, nonNegativeCents, wholeCents } from '#lib/money.ts';
import { parseCurrency } from '#lib/offered.ts';
import { holdsSearch } from '#lib/search.ts';
import { readBalance } from '#lib/trade/money/account-balance.ts';
import { normalizePaymentMethod } from '#lib/trade/money/payment-methods.ts';
import { chunk, sumBy } from '#lib/values.ts';
import { type AssignmentHistoryEntry, historyEntry } from './books/assignment.ts';
import type { SalesRepOption } from './books/cover-reads.ts';
import { listOwnerHistory } from './books/covers.ts';
import type { BookRow } from './books/rows.ts';
import type { ChequeBank } from './cheques/banks.ts';
import { creditStartsOn } from './collecting/payment-rules.ts';
import { selectCustomerImportRows } from './import/classify.ts';
import { applyCustomerMapping } from './import/mapped-rows.ts';
import { atOutlet, importCustomersBatch } from './import/save.ts';
import { sniffCustomerCsv } from './import/sniff.ts';
import { type CustomerMapping, validateCustomerMapping } from './import/targets.ts';
import { validateCustomerImportRows, validationOf } from './import/validate.ts';
import { customerBalancePillLabel } from './ledger/balance-words.ts';

export { accountMoveForTotalChange, planCancelMoney, resolveCoveredCents } from './collecting/covered-amounts.ts';

/**
 * The query may match the name or the code of a bank.
 */
export const filterBanksByQuery = (banks: readonly ChequeBank[], query: string): ChequeBank[] =>
  banks.filter(({ code, name }) => holdsSearch(query, name, code));

const MISSING_NAME =
  'Missing "Name" column in CSV. Use the template headers (Name, Phone, Email, …) or match a column to Name.';

/**
 * Works in steps and stops at the first that fails: reading the file, checking the column mapping,
 * then checking the rows. Each failure returns through validationOf with no rows, so callers
 * handle one shape. A chosen mapping replaces the suggested one as a whole; the two are not
 * combined.
 */
export async function validateCustomersCsv(storeId: string, text: string, chosen?: CustomerMapping) {
  const file = sniffCustomerCsv(text);
  if ('error' in file) return validationOf(storeId, [], file.error);
  const mapping = chosen ?? file.suggestedMapping;
  // A coordinate_pair issue alone does not hold up the file. Of the other issues only the first is
  // reported.
  const issue = validateCustomerMapping(mapping, file.headers).find(({ kind }) => kind !== 'coordinate_pair');
  if (issue) return validationOf(storeId, [], issue.kind === 'missing_name' ? MISSING_NAME : issue.message);
  return validateCustomerImportRows(storeId, applyCustomerMapping(file, mapping));
}

/** The ready rows of a file, by the mapping that its headers suggest. */
export async function importCustomersCsv(storeId: string, text: string) {
  // Rows that failed validation are never handed to the save, but they count as failed: 2 invalid
  // rows and 1 that could not be saved give 3. `errors` describes the invalid rows only, so it can
  // be shorter than `failed`.
  const { outcomes, invalidRecords } = await validateCustomersCsv(storeId, text);
  const { success, failed } = await importCustomersBatch(atOutlet(storeId, selectCustomerImportRows(outcomes)));
  const errors = invalidRecords.map(({ row, error }) => `Row ${row}: ${error}`);
  return { success, failed: failed + invalidRecords.length, errors };
}

type Balance = number | null | undefined;

export const customerListStatusLabel = (balance: Balance, currencyCode: string): string =>
  wholeCents(balance) === 0 ? 'Settled' : customerBalancePillLabel(balance, currencyCode);

/**
 * Debt and store credit are summed apart, so that one customer's credit does not hide another's
 * debt: balances of 500 and -200 give an owingCount of 1 and dueCents of 500, not 300.
 */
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

/**
 * Compares b with a to sort downwards. A missing date counts as empty text and so goes last.
 */
const newestFirst = (a: string | null, b: string | null): number => (b ?? '').localeCompare(a ?? '');

/** For a cloud that keeps a history only for each customer: of those who changed last. */
export async function listAssignmentHistory(
  storeId: string,
  customers: readonly Pick<BookRow, 'id' | 'name' | 'updatedAt'>[],
  reps: readonly SalesRepOption[],
  { maxCustomers = 15, limitPerCustomer = 8 } = {},
): Promise<AssignmentHistoryEntry[]> {
  // One customer's transfers. A failed read rejects here and is dealt with once all the groups
  // have answered.
  const historyOf = async (customer: (typeof customers)[number]): Promise<AssignmentHistoryEntry[]> =>
    (await listOwnerHistory(storeId, customer.id, limitPerCustomer)).map((entry) =>
      historyEntry(entry, customer, reps),
    );

  // toSorted copies, which leaves the caller's readonly list in its order. Sorting has to come
  // before the cut, or the 15 kept would be whichever came first in the list.
  const latest = customers.toSorted((a, b) => newestFirst(a.updatedAt, b.updatedAt)).slice(0, maxCustomers);
  const answers: PromiseSettledResult<AssignmentHistoryEntry[]>[] = [];
  // Five customers are asked at a time, and the next group waits for the last: 15 customers take
  // three rounds. allSettled keeps the answers of the others when one fails.
  for (const group of chunk(latest, 5)) answers.push(...(await Promise.allSettled(group.map(historyOf))));

  // No answer at all must not read as "no transfers".
  const [first] = answers;
  // Throws the first reason only when all the reads failed; after a partial failure the rest is
  // shown. With no customers there is no first answer, and the result is an empty list.
  if (first?.status === 'rejected' && answers.every(({ status }) => status === 'rejected')) throw first.reason;
  return answers
    .flatMap((answer) => (answer.status === 'fulfilled' ? answer.value : []))
    .sort((a, b) => newestFirst(a.createdAt, b.createdAt));
}

/**
 * Null for zero and below, and for NaN too, as no comparison with NaN is true.
 */
export function parseCollectAmountCents(text: string): number | null {
  const cents = parseCurrency(text);
  return cents > 0 ? cents : null;
}

/** Typed in major units, returned in cents. Null is no limit. */
export function parseCreditLimitInput(text: string): number | null {
  // Currency signs, spaces and thousands commas are dropped, so '1,200.50' reads as 1200.5. A
  // second dot makes the number NaN, which ends as null.
  const major = Number(text.replace(/[^\d.]/g, ''));
  // The blank check is needed because Number('') is 0: without it an empty field would set a limit
  // of nothing instead of no limit.
  return text.trim() && Number.isFinite(major) ? dollarsToCents(major) : null;
}

/**
 * '30 days' gives 30. A typed 0 is kept as 0, while a blank field gives null, so callers must not
 * test the result for truth alone.
 */
export function parseTermsDaysInput(text: string): number | null {
  const days = Number(text.replace(/\D/g, ''));
  return text.trim() && Number.isFinite(days) ? days : null;
}
