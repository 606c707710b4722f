// What an upload carries: one kind of operation for each table that devices write.

import type { JsonRecord } from '#lib/values.ts';
import { readerFor } from '../../contract/reading.ts';
import { CHEQUE, row, uploadedColumnsOf } from '../../contract/rows.ts';
import {
  allOf,
  anything,
  asOpened,
  byWord,
  flag,
  integer,
  leftAlone,
  type Members,
  mapOf,
  maybe,
  note,
  number,
  oneOf,
  orJson,
  orMore,
  proof,
  record,
  said,
  text,
  time,
  writtenHere,
} from '../../contract/words.ts';
import { orderDetails, saleDetails, soldLine } from '../../sales/details.ts';

/**
 * These members are laid over the table's own through `allOf`, once for `readPayload` and once for
 * `operation`, so a member added or renamed here changes every kind of upload at once. They travel
 * in the payload itself, next to the columns, and not in the envelope around it. `base_version`
 * counts for edits alone: with 3 the author had seen version 3 of the row, while 0 tells that the
 * cloud had not given it a version yet.
 */
const change = record(
  'UploadedChange',
  note(
    orMore({
      base_version: note(
        maybe(integer),
        'in an edit, which names only what was changed: the version that its author saw, 0 before the first of the cloud',
      ),
      loaded: asOpened(),
      edited_at: note(maybe(mapOf(time)), 'when each field was typed, where several steps go up as one'),
      tenant_id: note(maybe(text), 'the outlet, where `store_id` does not name it'),
      conflict_hint: note(
        maybe(
          orMore({
            resolved_at: note(maybe(time), 'when somebody chose this over what the cloud has'),
            client: maybe(anything),
            delta: maybe(anything),
            ...leftAlone({ strategy: maybe(text), server: maybe(anything), message: maybe(text) }),
          }),
        ),
        'it comes back from a conflict',
      ),
      merged_from_conflict: maybe(flag),
      conflict_resolution: maybe(oneOf('client_wins', 'merge_delta')),
    }),
    'What stands beside the columns of an uploaded row.',
  ),
);

/**
 * Spreads `more` last, so a member given there takes the place of a column with the same name.
 * That is how a caller can describe a column such as `metadata` or `cheque_details` more closely
 * than the table does. The result is a plain set of members and not yet a record, because its two
 * users wrap it differently. The type of `table` is borrowed from `row`, which keeps both to the
 * same table names.
 */
const rowOf = (table: Parameters<typeof row>[0], more: Members = {}): Members => ({
  ...uploadedColumnsOf(table),
  ...more,
});

/**
 * Spread into the rows of all three allocation tables, so a change here reaches each of them. The
 * decision may be absent as a whole. Once it is there, `id`, `choice`, `decided_at` and
 * `author_token` have to come with it, and only `decided_by` and `decided_role` may be missing: a
 * decision without its time or proof does not fit this shape.
 */
const allocation = leftAlone({
  review_decision: note(
    maybe({
      id: text,
      choice: oneOf('keep_as_credit', 'try_again'),
      decided_by: maybe(text),
      decided_role: maybe(text),
      decided_at: time,
      author_token: proof,
    }),
    'what somebody decided of a payment whose order is gone',
  ),
});

/**
 * Describes `metadata` of an `inventory` upload, where `orJson` wraps it. None of this moves stock
 * by itself, as `quantity_change` is what counts. For a count, `counted_quantity` comes first, and
 * `quantity_after` beside the metadata speaks only where this is silent. The keys mix two styles
 * of spelling because they are the names as they are sent: one that is respelled here no longer
 * matches what a till has queued.
 */
const movementDetails = record('MovementDetails', {
  counted_quantity: note(said.quantity, 'of a count: what lay there'),
  counted_at: note(said.time, 'and when'),
  open_ms: note(maybe(integer), 'of a line that was left at the record: how old what it showed at first had become'),
  originalTransactionId: note(said.text, 'of returned goods: their sale'),
  ...leftAlone({
    compensatedReturnId: note(said.text, 'the return was refused, and is undone'),
    saleItemId: said.text,
  }),
  saleId: said.text,
  fulfillment_source_type: said.text,
  condition: said.text,
  destination: said.text,
  action: said.text,
});

/** Words come in any letter case. */
const sentCheque = {
  ...CHEQUE,
  status: said.text,
  status_history: maybe([{ status: said.text, at: said.time, by_user_id: said.text, by_name: said.text }]),
};

/**
 * What has to be told about one kind of upload. `operation` below uses all four members, while
 * `readPayload` takes `payload` alone. A reader therefore does not know whether it has a create,
 * an update or a delete before it, and `payload` has to describe what any of them may carry.
 */
interface Upload {
  /**
   * Words for people, not a key: they become the note on `entity_id`. For `store_products` they
   * say that the id is an outlet and a product joined by a colon. The shape itself only asks for
   * an optional text there, so whoever takes such an id apart has to check its form.
   */
  id: string;
  /** create, update, upsert or delete */
  operations: string[];
  /**
   * Only what is peculiar to the table, since `change` is added wherever this is used. What is
   * described in neither place is not kept, so a column that devices begin to send has to be named
   * here, or among the table's uploaded columns, before any handler can see it.
   */
  payload: Members;
  about: string;
}

/**
 * For kinds that have no delete of their own. Where such a row can be removed, as with units,
 * price tiers and shelf labels, that is a save which carries `deleted_at`. The entries share this
 * one array, so another word in it would open that operation for each of them.
 */
const SAVED = ['create', 'update'];

/**
 * The key is the `entity_type` that a device sends, and both `readPayload` and `operation` are
 * built from these entries, so a new kind needs only one more. `inventory`, `transactions` and
 * `order_cancellations` write their members out, because what comes is not a bare row: a sale, for
 * instance, lies under `transaction` with its `items` beside it. `sales`, `orders` and
 * `order_cancellations` all carry the id of a sale, so the kind, and not the id, tells which part
 * of it is meant.
 */
const UPLOADS: Record<string, Upload> = {
  products: {
    id: 'the product',
    operations: ['create', 'update', 'delete'],
    payload: rowOf('products', { also_list_at_store_ids: maybe([text]), ...leftAlone({ is_demo: writtenHere }) }),
    about: 'A create lists it too. A delete removes it for the whole business, with listings, units and stock.',
  },
  product_uom_stacks: {
    id: 'the row',
    operations: SAVED,
    payload: rowOf('product_uom_stacks'),
    about: 'With `deleted_at` it is removed. Another row of the same product and unit is replaced.',
  },
  product_price_tiers: {
    id: 'the row',
    operations: SAVED,
    payload: rowOf('product_price_tiers'),
    about: 'With `deleted_at` it is removed.',
  },
  store_products: {
    id: '"outlet:product"',
    operations: SAVED,
    payload: rowOf('store_products'),
    about: 'Puts a product on the list of an outlet, or takes it off. An edit sets its shelf label alone.',
  },
  store_product_sell_options: {
    id: '"outlet:product:unit"',
    operations: SAVED,
    payload: rowOf('store_product_sell_options'),
    about: "An outlet's own price of a unit, and whether it sells it.",
  },
  global_units: {
    id: 'the unit',
    operations: ['create'],
    payload: rowOf('global_units'),
    about: 'One whose name is known becomes that unit, which `server_row` tells.',
  },
  product_categories: {
    id: 'the shelf label',
    operations: SAVED,
    payload: rowOf('product_categories', leftAlone({ is_demo: writtenHere })),
    about: 'With `deleted_at` it is removed. One whose name the outlet has already is folded into that label.',
  },
  product_images: {
    id: 'the photo, or with `delete_all` its product',
    operations: ['create', 'update', 'delete'],
    payload: rowOf('product_images', { thumbnail_url: maybe(text), delete_all: maybe(flag) }),
    about: "The product's own image follows the photo at order 0.",
  },
  inventory: {
    id: '"outlet:product"',
    operations: ['upsert', 'update'],
    payload: {
      type: maybe(oneOf('inventory_adjustment')),
      adjustment_id: text,
      adjustment_type: text,
      store_id: text,
      product_id: text,
      location_id: note(maybe(text), 'else the floor'),
      quantity_change: note(number, 'signed, in base units: this is what counts'),
      quantity_after: note(maybe(number), 'what lay there, if this is a count whose `metadata` does not say so'),
      ...leftAlone({ quantity_before: maybe(number) }),
      reason: maybe(text),
      adjusted_by: maybe(text),
      reference_type: maybe(text),
      reference_id: maybe(text),
      metadata: maybe(orJson(movementDetails)),
      timestamp: maybe(time),
    },
    about: 'A movement of stock.',
  },
  transactions: {
    id: '"outlet:sale", or the sale',
    operations: ['create', 'update', 'delete'],
    payload: {
      type: maybe(oneOf('transaction')),
      idempotency_key: maybe(text),
      begun_at: note(maybe(time), "when its payment was begun, by the device's clock"),
      transaction: note(
        maybe(
          orMore({
            ...uploadedColumnsOf('transactions'),
            tenant_id: maybe(text),
            user_id: maybe(text),
            metadata: maybe(orJson(saleDetails)),
            items: note(maybe([soldLine]), 'where they do not stand beside it'),
          }),
        ),
        'left out by a delete',
      ),
      items: maybe([soldLine]),
      ...leftAlone({ adjustments: maybe([anything]) }),
    },
    about:
      'A sale, a void (`payment_status` "cancelled") or a return (`payment_ref` names the sale, totals are below zero, `metadata.type` is "return"). A void closes the sale. A return makes it "partially_refunded" or "refunded". Their ledger rows and movements come from the device. A line without an id keeps the stored one of the same product, unit and price. Only a sale of sample goods is ever deleted.',
  },
  sales: {
    id: 'the sale',
    operations: ['update'],
    payload: rowOf('sales', { metadata: maybe(orJson(orderDetails)), source: maybe(orJson(orderDetails)) }),
    about: 'Takes `cashier_id`, the columns of fulfilment and delivery, and `source`.',
  },
  orders: {
    id: 'the sale',
    operations: ['update'],
    payload: rowOf('orders', { metadata: maybe(orJson(orderDetails)), source: maybe(orJson(orderDetails)) }),
    about:
      'Takes status, stage, dates, delivery fee and payment. For a date that was confirmed, `metadata` has `deliveryDateLocked` true and `confirmedDeliveryAt`.',
  },
  order_cancellations: {
    id: 'the sale',
    operations: ['create'],
    payload: {
      type: maybe(oneOf('order_cancel')),
      store_id: text,
      sale_id: text,
      saleId: maybe(text),
      reason: maybe(text),
      cancelled_at: maybe(time),
      ...leftAlone({ order_id: maybe(text), idempotency_key: maybe(text) }),
    },
    about: 'As `POST /orders/{saleId}/cancel`: money and stock are the work of the cloud.',
  },
  customers: {
    id: 'the customer',
    operations: ['create', 'update', 'delete'],
    payload: rowOf('customers', {
      kind: maybe(text),
      business_type: maybe(text),
      owner_profile_id: maybe(text),
      owner_name: maybe(text),
      credit_limit_cents: maybe(integer),
      payment_terms_days: maybe(integer),
      merge_into_customer_id: note(maybe(text), 'of a second walk-in customer, who is deleted: the one that stays'),
      ...leftAlone({
        import_batch_id: maybe(text),
        import_source_row: maybe(integer),
        consolidation_reason: maybe(oneOf('duplicate_default_customer')),
        loser_is_default: maybe(flag),
      }),
    }),
    about: 'Takes what people type, and keeps figures and profile. With `deleted_at` the customer is removed.',
  },
  credit_transactions: {
    id: 'the row',
    operations: SAVED,
    payload: rowOf('credit_transactions', { cheque_details: maybe(orJson(sentCheque)) }),
    about: 'An update moves the state of a cheque on: pending, deposited, then cleared or bounced.',
  },
  payment_allocations: {
    id: 'the row',
    operations: SAVED,
    payload: rowOf('payment_allocations', allocation),
    about: 'What a payment pays of a sale. "reversed" frees the money.',
  },
  payment_balance_allocations: {
    id: 'the row',
    operations: SAVED,
    payload: rowOf('payment_balance_allocations', allocation),
    about: 'What a payment pays of an earlier balance.',
  },
  use_credit_allocations: {
    id: 'the row',
    operations: SAVED,
    payload: rowOf('use_credit_allocations', allocation),
    about: 'What store credit pays of a sale.',
  },
  agent_visits: {
    id: 'the visit',
    operations: ['create', 'update', 'delete'],
    payload: rowOf('agent_visits', { deleted: maybe(flag) }),
    about: 'The delete of a visit that never came is a success.',
  },
  agent_duty_sessions: {
    id: 'the working day',
    operations: SAVED,
    payload: rowOf('agent_duty_sessions'),
    about: 'The first end of a day stays.',
  },
  agent_visit_activities: {
    id: 'the row',
    operations: ['create'],
    payload: rowOf('agent_visit_activities'),
    about: 'What was done on a visit.',
  },
  store_settings: {
    id: 'the outlet',
    operations: ['update'],
    payload: rowOf('store_settings'),
    about: 'Merged field by field.',
  },
};

/** What an upload of that kind says. */
export const readPayload: Record<string, (payload: unknown) => JsonRecord> = Object.fromEntries(
  Object.entries(UPLOADS).map(([entityType, { payload }]) => [entityType, readerFor(allOf(change, payload))]),
);

/**
 * `byWord` chooses the shape by the value of `entity_type`, so an upload is described by the entry
 * of its own kind alone. The map's key and the one word that the shape allows for `entity_type`
 * come from the same variable, and so cannot drift apart.
 */
export const operation = note(
  byWord(
    'entity_type',
    Object.fromEntries(
      Object.entries(UPLOADS).map(([entityType, { id, operations, payload, about }]) => {
        // The envelope is the same for every kind but for `entity_type`, the note on `entity_id`,
        // the allowed operations and the payload. `queued_at` means little alone, as it is the
        // device's clock: with `clock_ahead_ms` at 120000, a `queued_at` of 12:02 was 12:00 by the
        // cloud. `made_after` gives a lower bound that does not rest on that clock.
        // `queued_by_user_id` is merely said, whereas `outbox_author_token` can prove its claim.
        const shape = {
          id: note(text, "the operation's own, the same each time it comes"),
          entity_type: oneOf(entityType),
          entity_id: note(maybe(text), id),
          operation: oneOf(...operations),
          payload: allOf(change, orMore(payload)),
          client_timestamp: maybe(time),
          queued_at: note(maybe(time), "when the change was made, by the device's clock"),
          made_after: note(maybe(time), "the cloud's time that the device had last heard of when the change was made"),
          clock_ahead_ms: note(said.clockMs, "by how much the device's clock ran ahead then, as it had measured"),
          clock_set_ms: note(said.clockMs, 'by how much it has been set forward since, as the device saw'),
          queued_by_user_id: note(maybe(text), 'who made the change, where nothing proves that'),
          outbox_author_token: note(maybe(text), 'proves whose change it is'),
          retry_count: note(maybe(integer), 'how often it was refused'),
        };
        // The key stays the bare word, which `byWord` has to find, while the record gets a prefix:
        // `customers` leads to `pushed_customers`. That keeps it apart from the record of the
        // table's row, which has the plain name.
        return [entityType, record(`pushed_${entityType}`, note(shape, about))];
      }),
    ),
  ),
  'A payload has a row of that table, whose columns the record of the same name explains, or of an edit only what was changed. What is not described is not kept: older tills send some.',
);

/**
 * Only `id` and `success` are in every answer. `success` does not mean that the row was saved:
 * with `applied` false the operation is done with, yet nothing was stored, so a device has to look
 * at both. A movement of stock is answered with one of two balances, `server_inventory` for the
 * floor of a legacy outlet and `server_location_balance` for any other place. After a merge of
 * customers, `row` belongs to `winner_id` and not to the customer that was sent.
 */
export const result = record('PushResult', {
  id: note(text, 'of the operation'),
  success: note(flag, 'it was handled'),
  applied: note(maybe(flag), 'false: handled but not saved, as `error` says'),
  server_timestamp: note(maybe(time), 'when it was saved'),
  author_proof: note(
    maybe(text),
    'proves whose change it is, and nothing of others: the `outbox_author_token` of this operation, should it come again',
  ),
  error: note(maybe(text), 'a sentence that the user reads'),
  code: note(maybe(text), 'why it was refused: cloud-contract.md has the codes and reasons that devices know'),
  reason: note(maybe(text), 'likewise'),
  retriable: note(maybe(flag), 'the device sends it again by itself'),
  needs_review: note(maybe(flag), 'somebody has to decide'),
  row: note(maybe(row('customers')), 'of `customers`: as it now stands'),
  winner_id: note(
    maybe(text),
    'of `customers`, with the code CUSTOMER_MERGED: the one that they were merged into, whose row this is',
  ),
  server_row: note(maybe(anything), 'the row as the cloud holds it, where that differs: the device adopts it'),
  server_location_balance: note(
    maybe({
      product_id: text,
      store_id: text,
      location_id: text,
      quantity_before: number,
      quantity_after: number,
      adjustment_id: text,
      updated_at: note(time, "the balance's own"),
    }),
    'of `inventory`, but for the floor of legacy outlets',
  ),
  server_inventory: note(
    maybe({ product_id: text, store_id: text, quantity: number, version: maybe(integer), updated_at: time }),
    'of `inventory` on the floor of legacy outlets',
  ),
  existing_name: note(maybe(text), 'with SKU_EXISTS and BARCODE_EXISTS: the product that has it'),
  alreadyCancelled: note(maybe(flag), 'of `order_cancellations`'),
  errors: note(maybe(mapOf(text)), 'a sentence for each field that is wrong'),
  permission: note(maybe(text), 'the right that is missing'),
});
