// Whoever takes money, or gives some back, is told of every mobile money prompt that its customer may still approve,
// whichever screen or till has sent it. Without a network only this till's are known.
import * as v from 'valibot';
import { withLocalDb } from '#db/connection.ts';
import { getRow } from '#db/rows.ts';
import { withTimeoutOr } from '#lib/async.ts';
import { attempt } from '#lib/attempt.ts';
import { nowMs, SECOND_MS } from '#lib/time.ts';
import { isOnline } from '#platform/network.ts';
import { apiClient } from '#services/cloud/api-client.ts';
import { withQuery } from '#services/cloud/api-request.ts';
import { checked, flag, listOf, numericOrNull, textOrNull } from '#services/cloud/reply.ts';
import { accountHolderId } from '#services/customers/account-holder.ts';
import { requestSync } from '#services/outbox/triggers.ts';
import { readOrderNumber } from '../../transactions/stored-sale.ts';
import { verifyPayment } from './gateway.ts';
import {
  askAboutCharge,
  CANCEL_ORDER,
  type Intent,
  isGivenUp,
  mayGoOnDespite,
  mayPayAgain,
  mayVoidSale,
  openCharges,
  RETURN_GOODS,
  TAKE_ANOTHER,
  VOID_SALE,
  type WalletCharge,
} from './open-charges.ts';

/** An order, or all that a customer owes. */
export interface Debt {
  storeId: string;
  customerId?: string | null;
  saleId?: string | null;
}

const PATIENCE_MS = 3 * SECOND_MS;
/** So long an answer that was fetched ahead holds. */
const FRESH_MS = 15 * SECOND_MS;

const Prompts = v.looseObject({
  prompts: listOf(
    v.looseObject({
      payment_ref: v.string(),
      idempotency_key: textOrNull,
      amount_cents: numericOrNull,
      currency: textOrNull,
      sale_id: textOrNull,
      is_new_sale: flag,
    }),
  ),
});

type Prompt = v.InferOutput<typeof Prompts>['prompts'][number];

/** What the money of a prompt is for. With neither it goes onto the customer's account. */
interface Purpose {
  saleId?: string | null;
  /** Its sale is made once it is paid. */
  isNewSale: boolean;
}

/** What a charge is kept under. */
export const chargeSubjectOf = ({ storeId, saleId, customerId }: Debt): string =>
  saleId ? `sale:${saleId}` : `account:${storeId}:${customerId ?? ''}`;

/** The orders of walk-in customers have one customer, and nothing else in common. An account is always somebody's own. */
async function withPayer({ storeId, saleId, customerId }: Debt): Promise<Debt> {
  if (!saleId) return { storeId, customerId };
  return withLocalDb(async (db) => {
    const payerId = customerId ?? (await getRow('sales', saleId, db))?.customer_id ?? null;
    return { storeId, saleId, customerId: await accountHolderId(payerId, db) };
  });
}

/** The cloud makes its sale once it is paid. */
const isForNewSale = ({ request }: WalletCharge): boolean => !request.saleId && Boolean(request.items?.length);

async function concerns({ request }: WalletCharge, { saleId, customerId }: Debt): Promise<boolean> {
  if (saleId && request.saleId === saleId) return true;
  return Boolean(customerId) && (await withPayer(request)).customerId === customerId;
}

/** The prompts that this device has sent for the debt, and not given up. */
async function ownPrompts(debt: Debt, { beside, isSame, matters }: Options): Promise<WalletCharge[]> {
  const own: WalletCharge[] = [];
  for (const charge of openCharges()) {
    if (charge.method !== 'mobile_money' || charge.subject === beside || isGivenUp(charge)) continue;
    const purpose = { saleId: charge.request.saleId ?? charge.saleId, isNewSale: isForNewSale(charge) };
    if (matters?.(purpose) === false) continue;
    if (isSame?.(charge) || (await concerns(charge, debt))) own.push(charge);
  }
  return own;
}

async function fetchPrompts({ storeId, saleId, customerId }: Debt): Promise<readonly Prompt[]> {
  if ((!saleId && !customerId) || !(await isOnline())) return [];
  const path = withQuery('/payments/direct-receive/open', {
    store_id: storeId,
    customer_id: customerId,
    sale_id: saleId,
  });
  return (await checked(Prompts, apiClient.get(path))).prompts;
}

const readPrompts = async (debt: Debt): Promise<readonly Prompt[]> =>
  (await attempt('[payments] Could not ask for prompts of other tills:', async () =>
    fetchPrompts(await withPayer(debt)),
  )) ?? [];

let foreseen: { subject: string; at: number; prompts: ReturnType<typeof readPrompts> } | null = null;

/** Asks while the cashier still chooses the tender or types, so that nobody waits for the answer. */
export function foreseeUnderWay(debt: Debt): void {
  foreseen = { subject: chargeSubjectOf(debt), at: nowMs(), prompts: readPrompts(debt) };
}

async function promptsOfOtherTills(debt: Debt, patienceMs: number): Promise<readonly Prompt[]> {
  const waitedMs = foreseen?.subject === chargeSubjectOf(debt) ? nowMs() - foreseen.at : Infinity;
  const ahead = waitedMs < FRESH_MS ? foreseen?.prompts : null;
  foreseen = null;
  const leftMs = ahead ? Math.max(0, patienceMs - waitedMs) : patienceMs;
  const prompts = await withTimeoutOr(ahead ?? readPrompts(debt), leftMs, []);
  const own = openCharges();
  return prompts.filter(
    ({ payment_ref, idempotency_key }) =>
      !own.some(
        (charge) =>
          charge.reference === payment_ref ||
          (charge.method === 'mobile_money' && charge.request.idempotencyKey === idempotency_key),
      ),
  );
}

async function purposeOf(saleId: string | null | undefined, isNewSale: boolean): Promise<string> {
  if (isNewSale) return 'for a new sale';
  return saleId ? `for order #${await readOrderNumber(saleId)}` : "on the customer's account";
}

type MayGoOn = (subject: string, intent: Intent) => Promise<boolean>;

async function mayLeaveOwn(charge: WalletCharge, intent: Intent, mayGoOn: MayGoOn): Promise<boolean> {
  if (!isForNewSale(charge)) return mayGoOn(charge.subject, intent);
  // Its cart still waits on a till, and is finished there.
  const status = await askAboutCharge(charge);
  return status === 'failed' || mayGoOnDespite(charge, status, intent);
}

async function mayLeaveOther(prompt: Prompt, intent: Intent): Promise<boolean> {
  const charge = {
    method: 'mobile_money',
    amountCents: prompt.amount_cents ?? 0,
    currency: prompt.currency ?? '',
  } as const;
  if (!(await mayGoOnDespite(charge, 'pending', intent))) return false;
  // The customer had their phone in hand all the while that the cashier was reading.
  if ((await verifyPayment(prompt.payment_ref)).status !== 'completed') return true;
  requestSync();
  return mayGoOnDespite(charge, 'completed', intent);
}

interface Options {
  /** The charge that the caller has asked about itself. */
  beside?: string;
  /** Also where nothing else says that it is the same customer. */
  isSame?(charge: WalletCharge): boolean;
  /** Of the customer's prompts, those that bear on what is about to be done. Without it all do. */
  matters?(purpose: Purpose): boolean;
  /** From when the answer was asked for. */
  patienceMs?: number;
}

async function mayGoOn(given: Debt, intent: Intent, mayGoOn: MayGoOn, options: Options = {}): Promise<boolean> {
  const debt = await withPayer(given);
  for (const charge of await ownPrompts(debt, options)) {
    const about = await purposeOf(charge.request.saleId, isForNewSale(charge));
    if (!(await mayLeaveOwn(charge, { ...intent, about }, mayGoOn))) return false;
  }
  for (const prompt of await promptsOfOtherTills(debt, options.patienceMs ?? PATIENCE_MS)) {
    if (options.matters?.({ saleId: prompt.sale_id, isNewSale: prompt.is_new_sale }) === false) continue;
    const about = `${await purposeOf(prompt.sale_id, prompt.is_new_sale)}, sent from another till,`;
    if (!(await mayLeaveOther(prompt, { ...intent, about }))) return false;
  }
  return true;
}

/** To be asked before any payment of a debt. What was paid but not finished bars the next only until it has been told. */
export const mayTakePayment = (debt: Debt, options?: Options): Promise<boolean> =>
  mayGoOn(debt, TAKE_ANOTHER, mayPayAgain, options);

/** No money is taken now, but the prompt may be for the same goods. */
export const mayBookSale = (debt: Debt, options?: Options): Promise<boolean> =>
  mayTakePayment(debt, { ...options, matters: ({ isNewSale }) => isNewSale });

/** An order that is undone changes nothing for the customer's other orders, nor for what they are buying now. */
const onlyOf = ({ saleId }: Debt): Options => ({
  matters: (purpose) => (purpose.saleId ? purpose.saleId === saleId : !purpose.isNewSale),
});

export const mayCancelOrder = (order: Debt): Promise<boolean> =>
  mayGoOn(order, CANCEL_ORDER, mayPayAgain, onlyOf(order));

export const mayVoid = (order: Debt): Promise<boolean> => mayGoOn(order, VOID_SALE, mayVoidSale, onlyOf(order));

export const mayTakeGoodsBack = (order: Debt): Promise<boolean> =>
  mayGoOn(order, RETURN_GOODS, mayVoidSale, onlyOf(order));
