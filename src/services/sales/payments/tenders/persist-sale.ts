import { type Answers, askAhead } from '#db/foreseen.ts';
import { inOneGo, withDbTransaction } from '#db/transaction.ts';
import type { LocalDb } from '#db/types.ts';
import { attempt } from '#lib/attempt.ts';
import { nowIso } from '#lib/time.ts';
import type { PaymentMethodId } from '#lib/trade/money/payment-methods.ts';
import { isWalkInCustomer } from '#lib/trade/people/walk-in.ts';
import { UserError } from '#lib/user-error.ts';
import { firstText } from '#lib/values.ts';
import { getCustomerById } from '#services/customers/customer-list.ts';
import { recordPurchase } from '#services/customers/ledger/purchases.ts';
import { resolveFulfillmentForSale } from '../../delivery-fields.ts';
import { isYetToRecord, readStockForSale, recordNewSale } from '../../transactions/record-sale.ts';
import type { PaymentRequest } from '../types.ts';
import { type CheckoutContext, readCheckoutContext } from './checkout-context.ts';
import { writeLedgerEntries } from './ledger-entries.ts';
import type { CreditStanding } from './store-credit-plan.ts';
import type { SaleToSettle, Settlement } from './tenders.ts';

export interface TenderRule {
  /** The method that the sale is recorded with. */
  method: PaymentMethodId;
  settle(sale: SaleToSettle): Settlement;
  /** The error message for a request without an outlet or lines. */
  incomplete?: string;
}

const INCOMPLETE = 'Could not save the sale: sale details are incomplete. Nothing was recorded.';

async function standingOf(db: LocalDb, customerId: string | null): Promise<CreditStanding> {
  const customer = customerId ? await getCustomerById(customerId, db) : null;
  return { named: !!customer && !isWalkInCustomer(customer), balanceCents: customer?.credit_balance_cents };
}

async function writeLedger(db: LocalDb, { saleId, context }: SaleToSettle, { ledger }: Settlement): Promise<void> {
  const { customerId, storeId, cashierId, visitId } = context;
  if (!customerId) return;
  await writeLedgerEntries({ transactionId: saleId, storeId, customerId, recordedBy: cashierId, visitId }, ledger, db);
}

/** The cloud recounts purchases, so a failure here must not roll back the sale. It is one statement, which undoes itself. */
async function addToTally(db: LocalDb, { customerId, totalCents }: CheckoutContext): Promise<void> {
  if (!customerId) return;
  await attempt('[paymentService] Failed to add the sale to the purchase tally', () =>
    recordPurchase(customerId, totalCents, db),
  );
}

function fulfillmentOf(metadata: CheckoutContext['metadata']) {
  const { skipInventory, ...statuses } = resolveFulfillmentForSale({
    fulfillmentMode: firstText(metadata.fulfillmentMode, metadata.fulfillment_mode),
    walkIn: Boolean(metadata.isWalkIn),
  });
  return { ...statuses, skipInventoryDeduction: skipInventory };
}

/** The sale as far as it is known before the customer's balance is. */
function saleOf(saleId: string, context: CheckoutContext, { method }: Pick<TenderRule, 'method'>) {
  const now = nowIso();
  return {
    ...context,
    createdAt: now,
    updatedAt: now,
    transactionId: saleId,
    paymentMethod: method,
    paymentStatus: 'pending',
  } as const;
}

type KnownSale = ReturnType<typeof saleOf>;

/** All that is read for a sale is asked for at once. */
const readFor = (db: LocalDb, sale: KnownSale) => ({
  stock: readStockForSale(db, sale),
  others: Promise.all([isYetToRecord(db, sale), standingOf(db, sale.customerId)]),
});

let foreseen: Answers | null = null;

/** For a sale that is about to be paid: it then goes to the disk in one step. */
export async function foreseeSale(saleId: string, request: PaymentRequest, rule: Pick<TenderRule, 'method'>) {
  const context = readCheckoutContext(request);
  if (!context) return;
  foreseen = await askAhead((db) => Promise.all(Object.values(readFor(db, saleOf(saleId, context, rule)))));
}

/**
 * Records the sale with its ledger rows. The balance is read in the same transaction, so that one credit can't be
 * spent twice. Null when this sale was recorded before.
 */
export async function persistSale(
  saleId: string,
  request: PaymentRequest,
  rule: TenderRule,
): Promise<Settlement | null> {
  const context = readCheckoutContext(request);
  if (!context) throw new UserError(rule.incomplete ?? INCOMPLETE);

  return withDbTransaction(
    async (db) => {
      const sale = saleOf(saleId, context, rule);
      const { stock, others } = readFor(db, sale);
      const [isNew, customer] = await others;
      if (!isNew) return null;
      const toSettle = { saleId, request, context, customer };
      const settlement = rule.settle(toSettle);
      const { paymentStatus, amountReceivedCents, changeDueCents } = settlement;
      const metadata = { ...context.metadata, ...settlement.metadata };
      const paid = {
        ...sale,
        ...fulfillmentOf(metadata),
        paymentStatus,
        amountReceivedCents,
        changeDueCents,
        metadata,
      };
      const inTransaction = (db: LocalDb) => writeLedger(db, toSettle, settlement);
      await inOneGo(recordNewSale({ ...paid, inTransaction }, stock, db), addToTally(db, context));
      return settlement;
    },
    { label: `[paymentService] Persist ${rule.method} sale locally`, foreseen },
  );
}
