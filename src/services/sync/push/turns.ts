// In which order rows travel, and which of them must wait for others.
import {
  SQL_OPEN,
  SQL_QUEUE_ORDER,
  sqlListingRefused,
  sqlNotTerminal,
  sqlOutboxStillSending,
  sqlSendable,
} from '#services/outbox/rules.ts';

/** Customers and visits go first, because sales refer to them. */
export const SQL_PUSH_ORDER = `CASE entity_type WHEN 'customers' THEN 0 WHEN 'agent_visits' THEN 1 ELSE 2 END, ${SQL_QUEUE_ORDER}`;

const earlierRow = (condition: string) =>
  `EXISTS (SELECT 1 FROM sync_queue older
    WHERE older.rowid < sync_queue.rowid AND older.${SQL_OPEN} AND ${condition})`;

/**
 * When an order is cancelled, the cloud settles its money from what it knows by then. So the refunds and changes that
 * were made before go up first.
 */
const IS_AHEAD_OF_ITS_ORDER = `(entity_type = 'order_cancellations' AND ${earlierRow(
  `older.entity_type IN ('transactions', 'sales', 'orders') AND ${sqlNotTerminal('older')}
   AND instr(older.payload, sync_queue.entity_id) > 0`,
)})`;

/** Of a record that the cloud has not taken yet, an edit names too little to make one. */
const IS_AHEAD_OF_ITS_CREATE = `(instr(payload, '"base_version"') > 0 AND ${earlierRow(
  `older.operation = 'create' AND older.entity_type = sync_queue.entity_type
   AND older.entity_id = sync_queue.entity_id AND NOT ${sqlListingRefused('older')}`,
)})`;

/** A sale or order, or what is credited for its missing goods. */
const ORDER_ID =
  "iif(sync_queue.entity_type = 'credit_transactions', sync_queue.payload ->> '$.transaction_id', sync_queue.entity_id)";

/**
 * How much goes back with a void, or with an order of which nothing is found, the cloud judges by what had paid for it. Of
 * an order that is new there, the payment goes up only in the next round.
 */
const IS_AHEAD_OF_ITS_PAYMENT = `((entity_type IN ('transactions', 'sales') OR entity_type = 'credit_transactions' AND payload ->> '$.type' = 'adjustment')
  AND ${earlierRow(
    `older.operation = 'update' AND older.entity_type = 'transactions' AND ${sqlNotTerminal('older')}
   AND older.entity_id IN (${ORDER_ID}, (sync_queue.payload ->> '$.store_id') || ':' || ${ORDER_ID})
   AND EXISTS (SELECT 1 FROM sync_queue made WHERE made.rowid < older.rowid AND ${sqlOutboxStillSending('made')}
     AND made.operation = 'create' AND made.entity_type = older.entity_type AND made.entity_id = older.entity_id)`,
  )})`;

/**
 * Units and volume prices are saved together with their product, so they go up once that edit is taken. Otherwise the
 * cloud could refuse a new base unit and take away the old one.
 */
const IS_AHEAD_OF_ITS_PRODUCT = `(entity_type IN ('product_uom_stacks', 'product_price_tiers') AND ${earlierRow(
  `older.entity_type = 'products' AND older.entity_id = sync_queue.payload ->> '$.product_id'
   AND instr(older.payload, '"base_version"') > 0 AND NOT ${sqlListingRefused('older')}`,
)})`;

/** What it waits for rests after a fault of the cloud, or is in Review. */
const HAS_RESTING_PARENT = `(COALESCE(retry_policy_reason, '') = 'waiting_for_parent' AND ${earlierRow(
  `older.entity_type IN ('transactions', 'credit_transactions') AND NOT ${sqlSendable('older')}
   AND instr(sync_queue.payload, substr(older.entity_id, instr(older.entity_id, ':') + 1)) > 0`,
)})`;

/** Rows for which it is too early are left for a later round, or a later push. */
export const SQL_IS_ITS_TURN = `NOT ${IS_AHEAD_OF_ITS_ORDER} AND NOT ${IS_AHEAD_OF_ITS_CREATE}
  AND NOT ${IS_AHEAD_OF_ITS_PAYMENT} AND NOT ${IS_AHEAD_OF_ITS_PRODUCT} AND NOT ${HAS_RESTING_PARENT}`;

/** Not in Review, nor waiting for what is there: those may stay for days, and no repair can wait that long. */
export const SQL_ON_ITS_WAY = `${sqlOutboxStillSending()} AND ${SQL_IS_ITS_TURN}`;
