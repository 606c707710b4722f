// The two sides of a change that waits for a choice: this phone's, and the one saved online.
import { isTableName, tableOf } from '#db/schema/index.ts';
import { formatRecentTime, formatStoreDate } from '#lib/calendar/index.ts';
import { formatCurrency } from '#lib/money.ts';
import { fieldWord } from '#lib/trade/field-words.ts';
import { OUTLET_TABLES } from '#lib/trade/goods/outlet-tables.ts';
import { asRecord, dotted, firstNumber, firstText, isEqual, isRecord, type JsonRecord } from '#lib/values.ts';
import { DETAILS_BEFORE, isOutletChange, LOCAL_BEFORE } from '#services/outbox/edit-payload.ts';
import { SALE_ENTITY_TYPES } from '#services/outbox/entity.ts';
import { isForbidden } from '#services/outbox/rules.ts';
import { canTakeBack, isSettledWith } from '#services/sales/fulfillment/orders/order-rows.ts';
import { fulfillmentStatusLabel } from '#services/sales/fulfillment/stages/status-words.ts';
import type { NeedsReviewItem } from './review-list.ts';

export type Side = JsonRecord | null;

/** One field in which the sides differ. */
export interface Difference {
  word: string;
  sentence: string;
  local?: string | null;
  saved?: string | null;
}

export function sidesOf({ localPayload, serverSnapshot }: NeedsReviewItem): { local: Side; saved: Side } {
  const { client, server } = asRecord(localPayload?.conflict_hint);
  return {
    local: localPayload && { ...asRecord(client), ...localPayload },
    saved: serverSnapshot ?? (isRecord(server) ? server : null),
  };
}

const BARE_ID = /^[0-9a-f]{8,}…?$/i;
const KIND_AND_ID = /^(visit|product|stock|customer|sale|order)\b.*\b[0-9a-f]{6,}…?$/i;

/** Null for a label that is only an id. */
export function nameOrNull(label: unknown): string | null {
  const text = firstText(label);
  return text && !BARE_ID.test(text) && !KIND_AND_ID.test(text) ? text : null;
}

export const nameOf = (side: Side): string | null =>
  nameOrNull(firstText(side?.name, side?.customer_name, side?.business_name));

export function moneyText(value: unknown, currency: string): string | null {
  const cents = firstNumber(value);
  return cents === null ? null : formatCurrency(cents, currency);
}

export function bothDiffer(
  word: string,
  local: string | null,
  saved: string | null,
  quoted = false,
): Difference | null {
  if (!local || !saved || local === saved) return null;
  const show = (text: string) => (quoted ? `“${text}”` : text);
  return {
    word,
    local,
    saved,
    sentence: `On this phone the ${word} is ${show(local)}. The saved version is ${show(saved)}.`,
  };
}

/** Null where both sides have a value, or neither. */
export function oneMayLack(word: string, local: string | null, saved: string | null): Difference | null {
  if (local && !saved)
    return {
      word,
      local,
      saved: 'None',
      sentence: `On this phone the ${word} is ${local}. The saved version has none.`,
    };
  if (saved && !local)
    return { word, local: 'None', saved, sentence: `The saved version’s ${word} is ${saved}. This phone cleared it.` };
  return null;
}

function compareFigure(word: string, local: string | null, saved: string | null): Difference | null {
  if (local && !saved) return { word, local, sentence: `On this phone the ${word} is ${local}.` };
  if (saved && !local) return { word, saved, sentence: `The saved version’s ${word} is ${saved}.` };
  return bothDiffer(word, local, saved);
}

const stockText = (side: Side) => String(side?.quantity_after ?? side?.quantity ?? side?.stock_quantity ?? '') || null;

export const compareGoods = (local: Side, saved: Side, currency: string): Difference[] =>
  [
    bothDiffer('name', firstText(local?.name), firstText(saved?.name), true),
    compareFigure('price', moneyText(local?.price_cents, currency), moneyText(saved?.price_cents, currency)),
    compareFigure('stock', stockText(local), stockText(saved)),
  ].filter((difference) => difference !== null);

const stageText = (stage: unknown) => firstText(stage) && fulfillmentStatusLabel(String(stage));

const wordsOf = (value: unknown) => firstText(value)?.replaceAll('_', ' ') ?? null;

/** An order's confirmed date stands in its details. */
export const confirmedDateOf = (details: unknown): string | null => firstText(asRecord(details).confirmedDeliveryAt);

function compareDeliveryDate(here: unknown, online: unknown): Difference | null {
  const [local, saved] = [here, online].map((details) => {
    const date = confirmedDateOf(details);
    return date && formatStoreDate(date);
  }) as [string | null, string | null];
  const word = fieldWord('confirmed_delivery_at');
  return (local && oneMayLack(word, local, saved)) || bothDiffer(word, local, saved);
}

/** Their names are not on every phone. */
function compareAssignee(local: JsonRecord, saved: Side): Difference | null {
  const isChosenHere = 'cashier_id' in asRecord(local[LOCAL_BEFORE]);
  if (!isChosenHere || !saved || local.cashier_id === saved.cashier_id) return null;
  const word = fieldWord('cashier_id');
  return { word, sentence: `This phone changed the ${word}. Online it is somebody else since.` };
}

/** For sales, orders, payments and visits: the fields on which their conflicts turn. */
export function compareDocuments(here: Side, saved: Side, currency: string): Difference[] {
  const local = asRecord(here?.transaction ?? here);
  return [
    bothDiffer(
      fieldWord('shipping_cents'),
      moneyText(local.shipping_cents, currency),
      moneyText(saved?.shipping_cents, currency),
    ),
    saved && compareDeliveryDate(local.metadata, saved.source),
    compareAssignee(local, saved),
    bothDiffer('total', moneyText(local.total_cents, currency), moneyText(saved?.total_cents, currency)),
    bothDiffer('amount', moneyText(local.amount_cents, currency), moneyText(saved?.amount_cents, currency)),
    bothDiffer('payment', wordsOf(local.payment_status), wordsOf(saved?.payment_status), true),
    bothDiffer('delivery stage', stageText(local.fulfillment_status), stageText(saved?.fulfillment_status), true),
    bothDiffer('status', wordsOf(local.status), wordsOf(saved?.status), true),
  ].filter((difference) => difference !== null);
}

/** Also where the amounts agree: the times, and who can be asked, help to tell whether it is the same money. */
export function comparePayments(here: Side, saved: Side, { currency, takenBy }: NeedsReviewItem): Difference[] {
  const [local, online] = [here, saved].map((side, place) =>
    dotted(
      moneyText(Math.abs(firstNumber(side?.amount_cents) ?? 0), currency),
      formatRecentTime(String(side?.created_at)),
      takenBy?.[place],
    ),
  ) as [string, string];
  return [{ word: 'payment', local, saved: online, sentence: `On this phone: ${local}. Saved online: ${online}.` }];
}

/** Of these a device holds no version of its own that its author was not allowed to make. */
const FOLLOW_ONLINE: readonly string[] = [
  ...OUTLET_TABLES,
  'products',
  'product_uom_stacks',
  'product_price_tiers',
  'product_categories',
  'product_images',
  'customers',
  'credit_transactions',
  'order_cancellations',
];

type GivenUp = Pick<NeedsReviewItem, 'entityType' | 'operation' | 'localPayload' | 'lastError'>;

/** It stays in the books, whoever wrote it down. */
const isMoneyIn = ({ entityType, operation, localPayload }: GivenUp): boolean =>
  entityType === 'credit_transactions' &&
  operation === 'create' &&
  ['payment', 'cheque'].includes(String(localPayload?.type));

/** Goods or money have changed hands with it, so this device can't go on as if it had not been. */
export const isDone = (item: GivenUp): boolean =>
  isMoneyIn(item) || (SALE_ENTITY_TYPES.includes(item.entityType) && isSettledWith(item.localPayload ?? {}));

/**
 * Given up, it can't stay on this device alone: a change of what an outlet sells, or of an order, and what its author may not
 * do. Earlier versions didn't say what was before.
 */
export function isUndoneHere(item: GivenUp): boolean {
  const { entityType, operation, localPayload: change, lastError } = item;
  if (entityType === 'sales' || entityType === 'orders') return change !== null && canTakeBack(change);
  // Somebody may have sold to a new customer.
  if (isForbidden(lastError) && FOLLOW_ONLINE.includes(entityType))
    return !isMoneyIn(item) && !(entityType === 'customers' && operation === 'create');
  return isOutletChange(entityType, change);
}

function valueText(kind: string | undefined, value: unknown, currency: string): string | null {
  if (value === null || value === undefined || value === '') return null;
  return kind === 'cents' ? moneyText(value, currency) : `“${String(value).replaceAll('_', ' ')}”`;
}

const UNSPOKEN = ['flag', 'json', 'time'];

/** Told without their values. A new fee says enough of how it is paid. */
const isNamed = (field: string, before: JsonRecord): boolean =>
  field === 'cashier_id' ||
  (['delivery_settlement', 'delivery_payment_status'].includes(field) && !('shipping_cents' in before));

/** What an edit has changed. Where no other version has come, online still has what stood here before. */
export function compareEdit({ entityType, localPayload, serverSnapshot, currency }: NeedsReviewItem): Difference[] {
  const before = asRecord(localPayload?.[LOCAL_BEFORE]);
  const saved = { ...before, ...serverSnapshot };
  if (!localPayload || !isTableName(entityType) || 'deleted_at' in before) return [];
  const { columns } = tableOf(entityType);
  const ofColumns = Object.keys(before).flatMap((field): Difference | [] => {
    const { kind = 'text', entered = false } = columns[field]?.spec ?? {};
    if (isEqual(localPayload[field], saved[field])) return [];
    const word = fieldWord(field);
    const isUnspoken = field.endsWith('_id') || UNSPOKEN.includes(kind);
    if (isNamed(field, before) || (isUnspoken && entered)) return { word, sentence: `This phone changed the ${word}.` };
    if (isUnspoken) return [];
    if (!entered && kind !== 'cents' && field !== 'fulfillment_status') return [];
    const textOf = (value: unknown) =>
      field === 'fulfillment_status' ? `“${stageText(value)}”` : valueText(kind, value, currency);
    const [here, online] = [localPayload, saved].map((side) => textOf(side[field]));
    return oneMayLack(word, here ?? null, online ?? null) ?? bothDiffer(word, here ?? null, online ?? null) ?? [];
  });
  const ofDate =
    !serverSnapshot &&
    DETAILS_BEFORE in localPayload &&
    compareDeliveryDate(localPayload.metadata, localPayload[DETAILS_BEFORE]);
  return ofDate ? [...ofColumns, ofDate] : ofColumns;
}

export const sentencesOf = (differences: Difference[]): string | null =>
  differences.map(({ sentence }) => sentence).join('\n') || null;
