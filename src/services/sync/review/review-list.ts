/*
 * Builds the list of changes that wait for a person's choice. `listNeedsReview` selects the rows
 * and looks up customers, facts and summaries for the whole batch; `toItem` then joins each row
 * with its local payload, the version saved online and a readable label. That other version comes
 * from the conflict hint in the payload or from a row that the feed has parked, whichever
 * `findOtherVersion` finds to be newer. Payments that were made twice or lost their order get
 * extra details. The lookups are matched to the rows by position, so these lists must keep the
 * same length and order.
 */
import { withLocalDb } from '#db/connection.ts';
import { isTableName, type TableName } from '#db/schema/index.ts';
import type { LocalDb } from '#db/types.ts';
import { knownCurrency } from '#lib/money.ts';
import { personName } from '#lib/trade/people/person-name.ts';
import { asRecord, firstNumber, firstText, isEqual, isRecord, type JsonRecord, parseJson, pick } from '#lib/values.ts';
import { DETAILS_BEFORE, isEdit, LOCAL_BEFORE, replacedFields, toWire } from '#services/outbox/edit-payload.ts';
import { queueRecordId } from '#services/outbox/entity.ts';
import { SQL_NEEDS_REVIEW } from '#services/outbox/rules.ts';
import type { OutboxOperation, OutboxRow, RetryReason } from '#services/outbox/types.ts';
import { type Decider, isPartOfSale, SQL_CHANGE_ID, SQL_SALE_ID, sqlIsTheirs } from '#services/outbox/whole-changes.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { findParkedRow } from '../apply/dead-letters.ts';
import { summarizeQueuedChange } from '../health/change-summary.ts';
import { lookUpQueuedFacts, rowsById } from '../health/queued-facts.ts';
import { isOrphanPaymentReviewItem } from './orphan-payment.ts';
import { lookUpOrphanPayment, type OrphanPaymentDetails } from './orphan-payment-card.ts';
import { isPaidTwice } from './paid-twice.ts';
import { confirmedDateOf } from './sides.ts';

export interface NeedsReviewItem {
  id: string;
  entityType: string;
  entityId: string;
  operation: OutboxOperation;
  lastError: string | null;
  retryPolicyReason: RetryReason | null;
  lastConflictAt: string | null;
  updatedAt: string;
  /**
   * Null where the payload is no record. For an edit it also holds the online values of fields
   * that the edit does not name.
   */
  localPayload: JsonRecord | null;
  /**
   * Null means that no competing version is known, so the change was merely refused.
   */
  serverSnapshot: JsonRecord | null;
  entityLabel: string;
  /** Shared by the rows of one change. */
  changeId: string;
  /** The sale that it belongs to. */
  saleId?: string | null;
  /** Of its outlet. */
  currency: string;
  /** Whoever is signed in did not make it. */
  isColleagues?: boolean;
  /** The change as the list of waiting uploads names it. */
  summary?: { title: string; detail: string | null };
  /**
   * Set just for a payment whose order the cloud could not find.
   */
  orphanPayment?: OrphanPaymentDetails;
  /** Who took the money that is written down here, and the other that is saved online. */
  takenBy?: [here: string | null, online: string | null];
}

/**
 * Used when no name turns up. A type that is missing here shows its bare id, and may be named
 * after its product instead.
 */
const FALLBACK_LABELS: Partial<Record<string, string>> = {
  products: 'Product {id}',
  inventory: 'Stock {id}',
  customers: 'Customer {id}',
  transactions: 'Sale {id}',
  orders: 'Order {id}',
  agent_visits: 'Shop visit',
  agent_duty_sessions: 'Duty day',
  agent_visit_activities: 'Visit note',
  inventory_adjustments: 'Stock move {id}',
  order_cancellations: 'Cancelled order {id}',
  order_cancel: 'Cancelled order {id}',
};

function fallbackLabel({ entity_type, entity_id }: OutboxRow): string {
  const id = queueRecordId(entity_type, entity_id);
  // `123456789012` becomes `12345678…`, while an id of up to eight characters stays whole.
  const shortId = id.length > 8 ? `${id.slice(0, 8)}…` : id;
  // The id goes in through a function, because `replace` would read signs such as `$&` in a plain
  // string as patterns.
  return (FALLBACK_LABELS[entity_type] ?? '{id}').replace('{id}', () => shortId);
}

/** The cloud's copy of the record, where a conflict has brought one. */
export function serverSnapshotOf(row: OutboxRow): JsonRecord | null {
  const { server } = asRecord(asRecord(row.payload).conflict_hint);
  return isRecord(server) ? server : null;
}

/** Somebody has changed online, to another value, what this edit changes. */
function isChangedSince(row: OutboxRow, online: JsonRecord): boolean {
  const edit = asRecord(row.payload);
  // The values that the edited fields had on this phone before the edit: the common ground for
  // both sides.
  const before = asRecord(edit[LOCAL_BEFORE]);
  // Just the fields that the edit replaces, brought into the form in which the edit holds them;
  // otherwise equal values could look different.
  const said = toWire(row.entity_type as TableName, pick(online, replacedFields(edit)));
  const [date, dateBefore, dateOnline] = [edit.metadata, edit[DETAILS_BEFORE], online.source].map(confirmedDateOf);
  // The confirmed date is compared on its own, since it sits inside `metadata` here and inside
  // `source` online. It counts where the edit knows the earlier details and sets a date itself.
  if (DETAILS_BEFORE in edit && date && dateOnline !== dateBefore && dateOnline !== date) return true;
  // Online has to differ from both sides. With 400 before and 500 in the edit, 400 online is
  // untouched and 500 agrees already; 450 is a real dispute.
  return Object.keys(said).some((name) => !isEqual(said[name], before[name]) && !isEqual(said[name], edit[name]));
}

/** The other version that is saved online: a conflict has brought it, or the feed since. */
export async function findOtherVersion(row: OutboxRow, db: LocalDb): Promise<JsonRecord | null> {
  const snapshot = serverSnapshotOf(row);
  const parked =
    isTableName(row.entity_type) && isEdit(row.payload)
      ? await findParkedRow(db, row.entity_type, row.entity_id)
      : null;
  // The parked row has to be strictly newer: version 8 beats a snapshot of 7, while at 7 each the
  // snapshot stays. A missing version counts as 0.
  if (!parked || (firstNumber(parked.version) ?? 0) <= (firstNumber(snapshot?.version) ?? 0)) return snapshot;
  // With a snapshot the conflict is already known, so the newer copy simply replaces it. Without
  // one, a parked row matters only if it disputes a value of this edit; otherwise null keeps the
  // change a plain refusal.
  return snapshot || isChangedSince(row, parked) ? parked : null;
}

function customerIdOf(row: OutboxRow): string | null {
  if (row.entity_type === 'customers') return row.entity_id;
  return row.entity_type === 'agent_visits' ? firstText(asRecord(row.payload).customer_id) : null;
}

type ReviewRow = OutboxRow & { sale_id: string | null; change_id: string };

interface Known {
  customer?: { name: string; phone: string | null };
  productName?: string | null;
  currency?: string | null;
}

async function toItem(
  row: ReviewRow,
  { customer, productName, currency }: Known,
  db?: LocalDb,
): Promise<NeedsReviewItem> {
  const parsed = parseJson(row.payload);
  const server = await withLocalDb((db) => findOtherVersion(row, db), db);
  // What an edit does not name is on this phone as it is online.
  const payload = { ...(isEdit(parsed) && server), ...asRecord(parsed) };
  // The first name found wins: the change itself, then the online version, then the customer
  // stored here. The product's name comes last and is left out for types with a fallback label of
  // their own, save products, so a stock row is not labelled as if it were the product.
  const name = firstText(
    payload.name,
    payload.product_name,
    payload.customer_name,
    server?.name,
    server?.customer_name,
    customer?.name,
    (row.entity_type === 'products' || !FALLBACK_LABELS[row.entity_type]) && productName,
  );
  const item: NeedsReviewItem = {
    id: row.id,
    changeId: row.change_id,
    entityType: row.entity_type,
    entityId: row.entity_id,
    operation: row.operation,
    lastError: row.last_error,
    retryPolicyReason: row.retry_policy_reason,
    lastConflictAt: row.last_conflict_at,
    updatedAt: row.client_timestamp,
    localPayload: isRecord(parsed) ? payload : null,
    serverSnapshot: server,
    currency: knownCurrency(currency),
    entityLabel: name ? `${row.entity_type === 'agent_visits' ? 'Visit at ' : ''}${name}` : fallbackLabel(row),
  };
  // A change to a customer may carry no name or phone, or an empty one; the stored customer fills
  // these in so that the card can say who it is.
  if (row.entity_type === 'customers' && customer?.name) {
    item.localPayload = { ...payload, name: payload.name || customer.name, phone: payload.phone || customer.phone };
  }
  // Needs the finished item, as the check reads `serverSnapshot`.
  if (isPaidTwice(item)) {
    // Here first, online second; `takenBy` relies on this order. A name that can't be found
    // becomes null and keeps its place.
    const takers = [payload.recorded_by, server?.recorded_by].map((id) => firstText(id));
    const users = await rowsById('users', takers, db);
    const [here, online] = takers.map((id) => personName(users.get(id)));
    item.takenBy = [here ?? null, online ?? null];
  }
  if (isOrphanPaymentReviewItem(item)) item.orphanPayment = await lookUpOrphanPayment(payload, row.last_error, db);
  return item;
}

/** The goods and the debt of a sale are told as that sale. */
const asToldRow = (row: ReviewRow): OutboxRow =>
  row.sale_id && isPartOfSale(row.entity_type, row.sale_id)
    ? { ...row, entity_type: 'transactions', entity_id: row.sale_id, payload: '{}' }
    : row;

/** The changes that wait for a person's choice, newest conflict first. */
export async function listNeedsReview(limit = 20, decider?: Decider, db?: LocalDb): Promise<NeedsReviewItem[]> {
  const [isTheirs, params] = sqlIsTheirs(decider);
  const userId = useAuthStore.getState().user?.id;
  // A row that never had a conflict sorts by its `client_timestamp`. SQLite takes a negative limit
  // as none, which is how "Send all again" gets the whole list with -1.
  const sql = `SELECT *, ${SQL_SALE_ID} AS sale_id, ${SQL_CHANGE_ID} AS change_id FROM sync_queue WHERE ${SQL_NEEDS_REVIEW} AND ${isTheirs}
    ORDER BY COALESCE(last_conflict_at, client_timestamp) DESC LIMIT ${limit}`;
  const rows = await withLocalDb((db) => db.all<ReviewRow>(sql, params), db);
  const customers = await rowsById('customers', rows.map(customerIdOf), db);
  // Changes just how goods and debts are described. The items below are still built from `rows`,
  // so a choice acts on the row that really waits.
  const told = rows.map(asToldRow);
  const facts = await lookUpQueuedFacts(told, db);
  const summaries = told.map((row, index) =>
    summarizeQueuedChange(row.entity_type, row.operation, row.payload, facts[index]),
  );
  // A row without a recorded author is nobody's in particular and does not count as a colleague's.
  // With nobody signed in, `userId` is undefined and a row with an author does.
  return Promise.all(
    rows.map(async (row, index) => ({
      ...(await toItem(row, { customer: customers.get(customerIdOf(row)), ...facts[index] }, db)),
      saleId: row.sale_id,
      isColleagues: row.created_by_user_id !== null && row.created_by_user_id !== userId,
      summary: summaries[index],
    })),
  );
}
