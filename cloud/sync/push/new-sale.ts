// A new sale or return, with what its till can truly say of it. Goods and money have changed hands, so it counts in any case.

import { BY_PROVIDER, CLEARS_LATER, IN_CASH, isPaymentMethod, PAID_LATER } from '#lib/trade/money/payment-methods.ts';
import { tenderAtTill } from '#lib/trade/money/tender-at-till.ts';
import { DELIVERED } from '#lib/trade/orders/fulfillment-stage.ts';
import { rungUpBy } from '#lib/trade/people/rung-up-by.ts';
import { asRecord, asRecords, firstNumber, firstText, isFlagOn, type JsonRecord, sumBy } from '#lib/values.ts';
import type { Cloud } from '../../core/cloud.ts';
import { withTimesHere } from '../../core/device-clock.ts';
import { omit, requireNumber } from '../../core/input.ts';
import { recordIn } from '../../core/known-rows.ts';
import { save, survivorId } from '../../core/rows.ts';
import type { Row } from '../../core/tables.ts';
import { tellOfOthersCustomer } from '../../messages/taken-orders.ts';
import { restoreCharge } from '../../payments/charge-proof.ts';
import { type Charge, holdFundsAgain, paysAccount } from '../../payments/charges.ts';
import { awaitDebts, mayHaveAccount } from '../../sales/account-debts.ts';
import { TENDER_KEYS } from '../../sales/details.ts';
import { withFittingRefund } from '../../sales/fitting-refund.ts';
import { quantitiesOf } from '../../sales/lines.ts';
import { awaitPaidAtDoor } from '../../sales/paid-at-door.ts';
import { isReturn, isVoided } from '../../sales/returns.ts';
import { STAGE_KEYS } from '../../sales/stages.ts';
import { isForLater, saveTransaction } from '../../sales/transactions.ts';
import { workerOf } from './authors.ts';
import { type AuthoredOperation, notAllowed, type Operation } from './operation.ts';
import { tellNamed, tellOfEarlierDay } from './who-reads.ts';

/** What was paid for is kept without the customer. Where money is owed, nothing else says by whom. */
export function withOwnCustomer({ cloud, actor }: AuthoredOperation, sent: JsonRecord): JsonRecord {
  const customer = cloud.db.get('customers', survivorId(cloud, 'customers', firstText(sent.customer_id)));
  const isOthers = customer && customer.store_id !== actor.store.id;
  if (isOthers && sent.payment_status === 'pending') throw notAllowed("use another outlet's customers");
  const own = isOthers ? omit(sent, ['customer_id']) : sent;
  const { creditApplied, ...metadata } = asRecord(own.metadata);
  // Only an account holds store credit.
  return creditApplied && !mayHaveAccount(cloud, firstText(own.customer_id)) ? { ...own, metadata } : own;
}

/** Where store credit pays a part, its till records the sale, and only then. Others can read by then what has paid it. */
function wasAskedFor(cloud: Cloud, { user_id, checkout }: Charge, sale: Row<'transactions'>, ringer: unknown): boolean {
  const { total_cents, customer_id } = asRecord(checkout);
  // A cloud that was set back has the charge from its sale.
  if (total_cents === undefined) return true;
  const [payer, buyer] = [customer_id, sale.customer_id].map((id) => survivorId(cloud, 'customers', firstText(id)));
  return ringer === user_id && total_cents === sale.total_cents && payer === buyer;
}

/**
 * The cloud starts each card and wallet charge itself, so it has seen what they brought. Where store credit pays a part,
 * the till records the sale and names the charge, which pays for no other.
 */
function chargesOf(authored: AuthoredOperation, id: string, sent: Row<'transactions'>): Charge[] {
  const { cloud, actor } = authored;
  const paid = { store_id: actor.store.id, status: 'success' };
  const own = cloud.db.where('charges', { ...paid, sale_id: id });
  const payment_ref = firstText(sent.payment_ref);
  if (!payment_ref) return own;
  const named = cloud.db
    .where('charges', { ...paid, id: payment_ref, sale_id: null, used: 0 })
    .filter((charge) => !paysAccount(charge) && wasAskedFor(cloud, charge, sent, workerOf(authored, rungUpBy(sent))));
  return [...own, ...named];
}

/** When its till had heard last before it asked for the money, if that was for the same goods. */
function heardAsAskedMs({ cloud }: AuthoredOperation, charges: Charge[], lines: JsonRecord[]): number | null {
  const goodsIn = (items: JsonRecord[]) => JSON.stringify([...quantitiesOf(cloud, items)].sort());
  const asked = charges.find(({ checkout }) => goodsIn(asRecords(asRecord(checkout).cartItems)) === goodsIn(lines));
  return asked?.heard_ms ?? null;
}

const chargedCents = (authored: AuthoredOperation, id: string, sent: Row<'transactions'>): number =>
  sumBy(chargesOf(authored, id, sent), ({ amount_cents }) => amount_cents);

function isPaidUnseen(authored: AuthoredOperation, id: string, sent: Row<'transactions'>): boolean {
  const { payment_method: method } = sent;
  if (isReturn(sent) || isVoided(sent)) return false;
  // Nothing else would ask for what a word that no till knows has paid.
  if (!BY_PROVIDER.includes(method)) return !isPaymentMethod(method);
  return tenderAtTill(sent).moneyCents > chargedCents(authored, id, sent);
}

/** Not paid yet, though by a tender that is paid at once. */
const isPutOff = ({ payment_method: method, payment_status }: JsonRecord): boolean =>
  !PAID_LATER.includes(method) && !CLEARS_LATER.includes(method) && payment_status === 'pending';

/** What is to be paid later is unpaid until it is said to be paid, and a payment that failed is still to come. */
function withKnownState(sent: JsonRecord): JsonRecord {
  const { payment_method: method, payment_status: state } = sent;
  const isPaidLater = PAID_LATER.includes(method) && state != null && state !== 'completed';
  const isUnpaid = isPaidLater || ['processing', 'failed'].includes(String(state));
  return isUnpaid && !isReturn(sent) && !isVoided(sent) ? { ...sent, payment_status: 'pending' } : sent;
}

/** What was paid in part has brought that part, and only the rest is still to come. What a provider has brought, its charges tell. */
function withPartPaid(sent: JsonRecord): JsonRecord {
  const isPart = isFlagOn(asRecord(sent.metadata).isPartial) && !BY_PROVIDER.includes(sent.payment_method);
  return isPart && isPutOff(sent) ? { ...sent, payment_status: 'completed' } : sent;
}

/** What a provider has to bring for a sale that it is to pay. Only an account holds store credit. */
const toBeChargedCents = ({ cloud }: AuthoredOperation, sent: Row<'transactions'>): number =>
  sent.total_cents - (mayHaveAccount(cloud, firstText(sent.customer_id)) ? tenderAtTill(sent).creditCents : 0);

/** Goods that somebody took home unpaid, with no account to hold the debt: nobody would ever be asked for it. */
function isTakenUnpaid(authored: AuthoredOperation, id: string, sent: Row<'transactions'>): boolean {
  const [method, metadata] = [sent.payment_method, asRecord(sent.metadata)];
  const isOut = STAGE_KEYS.some((name) => DELIVERED.includes(firstText(metadata[name])));
  if (isReturn(sent) || isVoided(sent) || (isForLater(metadata) && !isOut)) return false;
  const hasAccount = mayHaveAccount(authored.cloud, firstText(sent.customer_id));
  const isShort = !hasAccount && tenderAtTill(sent).moneyCents < sent.total_cents;
  if (!BY_PROVIDER.includes(method) || !(isPutOff(sent) || isShort)) return isPutOff(sent) || isShort;
  return chargedCents(authored, id, sent) < toBeChargedCents(authored, sent);
}

/** What was handed over counts only where less was paid than the sale came to, for the rest is then owed. */
function withWholeTender(sent: JsonRecord): JsonRecord {
  const metadata = asRecord(sent.metadata);
  const receivedCents = firstNumber(metadata.amountReceivedCents);
  if (receivedCents === null || !IN_CASH.includes(sent.payment_method)) return sent;
  const { creditCents, moneyCents } = tenderAtTill({ ...(sent as Row<'transactions'>), metadata });
  const isPaid = creditCents + moneyCents >= Number(sent.total_cents);
  if (!isPaid || receivedCents - (firstNumber(metadata.changeDueCents) ?? 0) >= moneyCents) return sent;
  const unsaid = ['isPartial', 'amountReceivedCents', 'amountReceived', 'changeDueCents', 'change'];
  return { ...sent, metadata: omit(metadata, unsaid) };
}

/** The shop's own card terminal is asked for orders. What was taken home was paid as its sale says, or is owed. */
function withoutCardTerminal(sent: JsonRecord): JsonRecord {
  const metadata = asRecord(sent.metadata);
  const isAsked = !PAID_LATER.includes(sent.payment_method) || isForLater(metadata);
  return isAsked ? sent : { ...sent, metadata: omit(metadata, ['card_paid_cents']) };
}

function withOwnSeller(authored: AuthoredOperation, sent: JsonRecord): JsonRecord {
  const [cashier_id, metadata] = [workerOf(authored, sent.cashier_id), asRecord(sent.metadata)];
  const ringer = metadata.cashier_id ? workerOf(authored, metadata.cashier_id) : cashier_id;
  return { ...sent, cashier_id, metadata: { ...metadata, cashier_id: ringer } };
}

function asItFits(authored: AuthoredOperation, sent: JsonRecord, lines: JsonRecord[]): JsonRecord {
  const timed = withTimesHere(authored, sent, ['created_at']);
  return isReturn(sent) ? withFittingRefund(authored.cloud, timed, lines) : timed;
}

/** They stand beside the sale, or in it. */
export const linesIn = ({ payload }: Pick<Operation, 'payload'>, sent: JsonRecord): JsonRecord[] =>
  asRecords(payload.items ?? sent.items);

export function addSale(authored: AuthoredOperation, id: string, said: JsonRecord): void {
  const { cloud, actor, payload } = authored;
  const sent = withPartPaid(withKnownState(said));
  // Stored without one, it would be a sale of nothing.
  requireNumber(sent, 'total_cents');
  restoreCharge(cloud, actor, id, sent);
  const own = withOwnCustomer(authored, sent) as Row<'transactions'>;
  // The drawer is expected to hold what nothing else has paid.
  const isUnowed = isTakenUnpaid(authored, id, own);
  const isInCash = isUnowed || isPaidUnseen(authored, id, own);
  // Whatever else brings its money, it is asked for as at the door.
  const isCharged = () => chargedCents(authored, id, own) >= toBeChargedCents(authored, own);
  const isAtDoor = !isUnowed && !isReturn(own) && isPutOff(own) && !isCharged();
  const lines = linesIn(authored, sent);
  const fitting = asItFits(authored, sent, lines);
  const made = withOwnSeller(authored, withoutCardTerminal(withWholeTender(fitting)));
  const charges = BY_PROVIDER.includes(own.payment_method) ? chargesOf(authored, id, own) : [];
  cloud.heardMs ??= heardAsAskedMs(authored, charges, lines);
  saveTransaction(cloud, actor.store, {
    transaction: {
      ...withOwnCustomer(authored, made),
      ...((isInCash || isAtDoor) && { payment_method: isAtDoor ? 'cod' : 'cash' }),
      ...(isUnowed && { payment_status: 'completed', metadata: omit(asRecord(sent.metadata), TENDER_KEYS) }),
      id,
    },
    lines,
    idempotencyKey: firstText(payload.idempotency_key),
  });
  for (const charge of charges) save(cloud, 'charges', { id: charge.id, used: true });
  // Above the version of the till's own copy, which it then replaces. Of an undone return that has paid out nothing no row is kept.
  const isOther = isInCash || isAtDoor || fitting !== said;
  const kept = cloud.db.get('transactions', id);
  const stored = kept && isOther ? save(cloud, 'transactions', { id }, { above: 1, touch: true }) : kept;
  if (stored) {
    const ringer = rungUpBy({ ...stored, metadata: recordIn(stored, 'metadata') });
    tellNamed(authored, stored.visit_id, stored.cashier_id, ringer);
    if (!isReturn(stored)) tellOfOthersCustomer(cloud, { ...stored, transaction_id: null });
  }
  tellOfEarlierDay(authored, stored?.created_at ?? null, stored?.visit_id ? stored : undefined);
  awaitDebts(cloud, id);
  const order = stored?.payment_method === 'cod' ? cloud.db.get('sales', id) : undefined;
  if (order && DELIVERED.includes(order.fulfillment_status)) awaitPaidAtDoor(cloud, order, order.placed_at);
  if (!isVoided(sent)) holdFundsAgain(cloud, id);
}
