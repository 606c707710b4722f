import type { EnteredColumn, Row, WordOf } from '#db/schema/index.ts';
import type { PaymentEntry } from '#lib/trade/money/payment-methods.ts';

export type PartyType = WordOf<'customers', 'party_type'>;

/** A person and a business may share one phone; an institution counts as a person. */
export type CustomerKind = WordOf<'customer_profiles', 'kind'>;

export interface Customer extends Row<'customers'> {
  institution_name: string | null;
  institution_is_branch: number | null;
  employer_institution_name: string | null;
  department_name: string | null;
}

/** Kept on the business's profile, not on the customer's row. */
export type BusinessTerms = Partial<Pick<Row<'customer_profiles'>, EnteredColumn<'customer_profiles'>>>;

export type CreditTransactionType = 'debit' | 'credit' | 'adjustment' | PaymentEntry;

/** A ledger row. An amount above 0 raises what the customer owes, or uses up store credit. */
export type CreditTransaction = Omit<Row<'credit_transactions'>, 'version' | 'updated_at' | 'deleted_at'>;
