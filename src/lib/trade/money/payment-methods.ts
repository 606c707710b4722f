// How a sale is paid, for till and cloud alike. A new method is a row here, and what the compiler then asks for.
import { statusWord } from '../../values.ts';
import { wordGroup } from '../word-group.ts';

/** Where the business may switch a method on: at its tills, for payments of debts, in its marketplace. */
type Place = 'till' | 'account' | 'marketplace';

/** Where money goes, and where a refund comes from. From the account it comes as store credit. */
export type MoneyRoute = 'drawer' | 'provider' | 'bank' | 'account';

interface PaymentMethodFacts {
  name: string;
  through: MoneyRoute;
  /** What is paid later is owed until then. What has yet to clear is owed too, less the cash that came with it. */
  paid: 'at_once' | 'once_cleared' | 'later';
  /** The platform holds the money until it pays the outlet out. */
  heldInEscrow: boolean;
  /** Every till offers "on account", and what clears later where debts may be paid by it. */
  offered: readonly Place[];
}

const EVERYWHERE = ['till', 'account', 'marketplace'] as const;

export const PAYMENT_METHODS = {
  cash: { name: 'Cash', through: 'drawer', paid: 'at_once', heldInEscrow: false, offered: ['till'] },
  cod: { name: 'CoD', through: 'drawer', paid: 'later', heldInEscrow: false, offered: ['till', 'marketplace'] },
  cheque: { name: 'Cheque', through: 'bank', paid: 'once_cleared', heldInEscrow: false, offered: ['account'] },
  card: { name: 'Card', through: 'provider', paid: 'at_once', heldInEscrow: false, offered: ['till', 'marketplace'] },
  mobile_money: { name: 'Mobile Money', through: 'provider', paid: 'at_once', heldInEscrow: true, offered: EVERYWHERE },
  on_account: { name: 'On account', through: 'account', paid: 'later', heldInEscrow: false, offered: [] },
} as const satisfies Record<string, PaymentMethodFacts>;

export type PaymentMethodId = keyof typeof PAYMENT_METHODS;

export type OfferedAt<At extends Place> = {
  [Id in PaymentMethodId]: At extends (typeof PAYMENT_METHODS)[Id]['offered'][number] ? Id : never;
}[PaymentMethodId];

export type ClearsLaterId = {
  [Id in PaymentMethodId]: 'once_cleared' extends (typeof PAYMENT_METHODS)[Id]['paid'] ? Id : never;
}[PaymentMethodId];

/** A screen that calls one of them otherwise spreads these. */
export const METHOD_NAMES = Object.fromEntries(
  Object.entries(PAYMENT_METHODS).map(([id, { name }]) => [id, name]),
) as Record<PaymentMethodId, string>;

export const methodsWhere = (fits: (method: PaymentMethodFacts) => boolean): PaymentMethodId[] =>
  (Object.keys(PAYMENT_METHODS) as PaymentMethodId[]).filter((id) => fits(PAYMENT_METHODS[id]));

const group = (fits: (method: PaymentMethodFacts) => boolean, ...others: string[]) =>
  wordGroup(...methodsWhere(fits), ...others);

/** Their refunds too come out of the drawer. */
export const IN_CASH = group(({ through }) => through === 'drawer');

/** Some rows name the provider instead. */
export const BY_PROVIDER = group(({ through }) => through === 'provider', 'paystack', 'hubtel');

export const HELD_IN_ESCROW = group(({ heldInEscrow }) => heldInEscrow);

export const PAID_LATER = group(({ paid }) => paid === 'later');

export const CLEARS_LATER = group(({ paid }) => paid === 'once_cleared');

/** What somebody waits for: "cheque", and of several "cheque or transfer". */
export const WAITED_FOR = methodsWhere(({ paid }) => paid === 'once_cleared')
  .map((id) => METHOD_NAMES[id].toLowerCase())
  .join(' or ');

export const methodsOffered = <At extends Place>(at: At): OfferedAt<At>[] =>
  methodsWhere(({ offered }) => offered.includes(at)) as OfferedAt<At>[];

/** The ledger's words for money that came onto an account: "payment" is cash, or went through the shop's terminal. */
export type PaymentEntry = 'payment' | OfferedAt<'account'>;

export const PAYMENT_ENTRIES = wordGroup('payment', ...methodsOffered('account'));

/** As old rows and other systems write them, in small letters and with underscores. A wallet goes by its network too. */
const SPELLINGS: Partial<Record<string, PaymentMethodId>> = {
  cash_on_delivery: 'cod',
  cashondelivery: 'cod',
  account: 'on_account',
  credit: 'on_account',
  check: 'cheque',
  momo: 'mobile_money',
  mtn: 'mobile_money',
  mtn_gh: 'mobile_money',
  vodafone: 'mobile_money',
  vodafone_gh: 'mobile_money',
  airteltigo: 'mobile_money',
  tigo_gh: 'mobile_money',
};

/**
 * Rows are spelled this way as they come in, so that the rest of the code, and SQL, compares one word. A word that is
 * no payment method stays as it is.
 */
export function normalizePaymentMethod(text: string | null | undefined): string {
  if (isPaymentMethod(text)) return text;
  const word = statusWord(text).replace(/[\s-]+/g, '_');
  return isPaymentMethod(word) ? word : (SPELLINGS[word] ?? text ?? '');
}

/** What is no payment onto an account must not pass for cash. */
export function paymentEntryOf(tender: string | null | undefined): PaymentEntry {
  const word = normalizePaymentMethod(tender || 'cash');
  if (PAYMENT_ENTRIES.includes(word)) return word as PaymentEntry;
  if (IN_CASH.includes(word) || word === 'card') return 'payment';
  throw new Error(`"${word}" can't be paid onto an account.`);
}

/** A stored word may be another: a return also says "replacement" or "store_credit". */
export const isPaymentMethod = (word: string | null | undefined): word is PaymentMethodId =>
  Object.hasOwn(PAYMENT_METHODS, word ?? '');
