/*
 * Declares the calls by which a device and the cloud keep their copies of an outlet alike. A
 * device first shakes hands, then downloads a snapshot, and from its watermark goes on with pulls,
 * while its own work goes up by push. Places in the feed tie these together: answers hand out a
 * cursor with a mark, and the device sends both back, so that the cloud can tell a place it gave
 * from one it does not know. Small shapes are declared first and shared by several calls, so an
 * edit to one of them changes each call that uses it.
 */
import { row } from '../contract/rows.ts';
import {
  anyOf,
  anything,
  type CallShapes,
  date,
  file,
  flag,
  integer,
  leftAlone,
  mapOf,
  maybe,
  note,
  number,
  oneOf,
  orNull,
  record,
  refusal,
  said,
  text,
  time,
} from '../contract/words.ts';
import { deviceMetadata } from '../devices/calls.ts';
import { memberWithPasscode } from '../members/calls.ts';
import { store, storeSign } from '../stores/calls.ts';
import { operation, result } from './push/calls.ts';

/**
 * The handshake gives two answers from this list, `recommended_action` and `device_action`. A new
 * word here widens both, and the client has to know it before the cloud may send it.
 */
const ACTION = oneOf('none', 'update_app', 'repair_device', 'upgrade_outlet', 'wait_for_owner', 'refresh_device');

/**
 * The same two words serve both sides: a device names what it is able to do under
 * `stock_authority_capability`, and the handshake answers with what counts at the outlet under
 * `stock_authority`. Keeping one list prevents the two from drifting apart.
 */
const AUTHORITY = oneOf('balances_v1', 'legacy');

/**
 * The handshake and the upgrade of an outlet both answer with this number. The client names its
 * own highest version in a header or in the body, and an outlet's version above that stops it.
 */
const protocolVersion = note(integer, '0 or 1');

/**
 * Both the handshake and the snapshot hand it out, so a device that has gone through either of
 * them holds a token for its pushes. It is required in both answers and never null.
 */
const authorToken = note(text, 'goes along with each operation that the caller makes on this device at this outlet');

/**
 * It is optional, so a client has to cope with an answer that carries no time and then leave its
 * measure of the clock as it was.
 */
const serverTime = note(maybe(time), 'as it answers: by it a device knows that its own clock is wrong');

/**
 * The digits travel as text, and so a client should hand them back unchanged. Comparing two of
 * them as text would go wrong, as "9" sorts behind "10".
 */
const position = note(text, 'digits: a place in the feed');

/**
 * Digits alone cannot tell two histories apart: after the cloud is set back, the feed may reach
 * place 120 again with another entry. The mark differs then, and shows that the device saw a place
 * which is gone. It may be missing, so a cursor can also arrive alone.
 */
const mark = note(
  maybe(text),
  'a random text that names the entry at that place. The device sends both back, as `feed`',
);

/**
 * Push and pull both accept this beside their real content. It is separate from the `cursor` of a
 * pull, which says where to go on reading: this one says how far the device has ever been told. A
 * request may leave it out, and then it gives the cloud no hint that it was set back.
 */
const placeTold = note(
  maybe({ cursor: position, mark: maybe(text) }),
  'the newest place in the feed that an answer has told the device of. A cloud that does not know it was set back, and refuses',
);

/** What a device compares its own copy with. */
const COUNTS = {
  products: note(maybe(integer), 'sellable at the outlet: listed, active, not deleted, in its catalog'),
  products_id_digest: note(
    maybe(text),
    'SHA-256 in hex over the ids of these products, sorted by code unit and joined by line feeds',
  ),
  customers_credit_balance_sum: note(maybe(number), 'of those who are not deleted'),
  customers_with_due: note(maybe(integer), 'how many of these balances are above zero'),
  inventory: note(maybe(integer), 'live rows of the outlet'),
  inventory_quantity_sum: maybe(number),
  inventory_balances_floor_count: note(maybe(integer), 'at the location with the code "floor"'),
  inventory_balances_floor_quantity_sum: maybe(number),
};

/**
 * A missing count says nothing about the device's copy and must not be read as zero. The last page
 * of a pull by cursor and the call for counts share this record, so both can be compared in the
 * same way.
 */
const counts = record('Counts', note(COUNTS, 'Each is exact or left out.'));

/**
 * One entry of the feed, also used for pulls by time and for older sales. As `data` is the whole
 * row, a device can replace its copy without knowing the state before, and the last of several
 * changes to one row settles it. Deletions carry a row as well, so `operation` and not a missing
 * `data` tells them apart.
 */
const change = record('Change', {
  table: text,
  operation: oneOf('create', 'update', 'delete'),
  entity_id: text,
  data: note(
    mapOf(anything),
    'the whole row of that table, as the change left it; a deleted one has `deleted_at`, or `is_active` false where the table has no such column',
  ),
  version: orNull(integer),
  server_timestamp: time,
});

/**
 * Time alone would not name one sale, as two can share a moment. With sales a and b both made at
 * 10:00:00, a page that ends at one of them can still say which, and the next page neither skips
 * nor repeats the other.
 */
const salePlace = { created_at: time, id: text };

/**
 * The same kind of place for profiles, but by the time of the last update. It is not
 * interchangeable with `salePlace`, since the two name different columns.
 */
const profilePlace = { updated_at: time, id: text };

/**
 * What a device tells of itself along with a push. The measured offset is in milliseconds and
 * positive when the device is ahead: a clock that runs two seconds fast gives 2000. Null means
 * that it was never measured, which is not the same as 0, a clock that is right.
 */
const device = {
  id: text,
  ...leftAlone({ appVersion: maybe(text) }),
  platform: maybe(text),
  metadata: maybe(deviceMetadata),
  sentAt: note(maybe(time), 'its time as it sends'),
  clockAheadMs: note(
    said.clockMs,
    'by how much its clock runs ahead, as last measured; null on a device that never was',
  ),
  clockIsGuessed: note(maybe(flag), 'it has not been measured since the app was started'),
};

/**
 * The part that pulls by cursor and by time have in common; each adds its own place to go on from.
 * While `hasMore` is true the device has to ask again from that place. Profiles and older sales do
 * not use it, as they carry a `next` of their own.
 */
const page = { hasMore: flag, changes: [change], server_time: serverTime } as const;

/**
 * Push and pull list it among the fields that are left alone, whereas the handshake has it among
 * those it declares outright. A client that leaves it out still sends a valid body.
 */
const capability = note(maybe(AUTHORITY), 'how the device keeps stock');

/**
 * Goes into the 409 of both push and pull, so that a device can treat them alike:
 * `bootstrap_required` sends it to a new download. Both fields are optional, because a push is
 * also refused for conflicts, where merging is enough.
 */
const start = {
  bootstrap_required: maybe(flag),
  retention_days: note(maybe(integer), 'how long changes are kept'),
};

/**
 * The copy of an outlet that a device starts from. Pulls must go on from `oplog_watermark` and not
 * from `feed`: what follows for this device alone lies between the two, and starting at `feed`
 * would skip it. Lists are always present, but an empty one may mean that it was not asked for,
 * that the member lacks the right, or that the rows are too old, so it is no proof that the outlet
 * has none. `counts` lets a device check that a long answer arrived whole.
 */
const SNAPSHOT = record('Snapshot', {
  version: text,
  etag: note(text, 'the same'),
  generatedAt: time,
  counts: { products: integer, customers: integer, transactions: integer },
  oplog_watermark: note(position, 'digits: the pulls go on from there'),
  oplog_mark: mark,
  feed: note(maybe({ cursor: position, mark }), 'the newest place, behind what follows for this device alone'),
  is_withheld: note(flag, 'true for a member without any right, who gets nothing but their own membership'),
  sales_since: note(maybe(time), 'of a short download: older sales that are finished follow by pulls'),
  outbox_author_token: authorToken,
  store: anyOf(store, storeSign),
  merchant: orNull(row('merchants')),
  settings: orNull(row('store_settings')),
  members: note([memberWithPasscode], 'suspended ones too'),
  categories: [row('product_categories')],
  products: [row('products')],
  product_images: [row('product_images')],
  global_units: [row('global_units')],
  product_uom_stacks: [row('product_uom_stacks')],
  product_price_tiers: [row('product_price_tiers')],
  store_products: [row('store_products')],
  store_product_sell_options: [row('store_product_sell_options')],
  inventory: [row('inventory')],
  inventory_locations: [row('inventory_locations')],
  inventory_balances: [row('inventory_balances')],
  inventory_adjustments: note([row('inventory_adjustments')], 'of 90 days'),
  location_assignments: [row('location_assignments')],
  customers: [row('customers')],
  customer_profiles: [row('customer_profiles')],
  credit_transactions: [row('credit_transactions')],
  payment_allocations: [row('payment_allocations')],
  payment_balance_allocations: [row('payment_balance_allocations')],
  use_credit_allocations: [row('use_credit_allocations')],
  transactions: note([row('transactions')], 'of 180 days, and older ones with money due or open stages'),
  sales: note([row('sales')], 'likewise'),
  devices: note([row('store_devices')], 'none without devices:manage'),
  media: note(
    [
      {
        id: text,
        url: text,
        entityType: oneOf('store', 'product'),
        entityId: text,
        productId: orNull(text),
        filename: text,
        checksum: orNull(text),
        mimeType: orNull(text),
      },
    ],
    'logo, banner and the photos of products',
  ),
  syncMetadata: note([anything], 'none'),
  syncQueue: note([anything], 'none'),
});

/** A client that does not name them is told that it is too old. */
const CAPABILITIES = {
  'X-Stock-Authority-Capability': oneOf('balances_v1'),
  'X-Max-Store-Protocol-Version': note(integer, 'the highest that the client understands: 1'),
};

/**
 * The keys are method and path, and `satisfies` checks the shapes without widening them, so the
 * exact keys and words stay known to the types. Two kinds of refusal need care. A 409 on push
 * means that nothing of the request was saved, whereas a refused operation within an accepted push
 * stands alone in `results`. A 404 on the snapshot is read by clients as an empty outlet, so no
 * other failure may use it. In pulls, the fields of the body choose among the four shapes of the
 * answer.
 */
export const syncCalls = {
  'POST /sync/schema-handshake': {
    headers: CAPABILITIES,
    about: 'Whether the device can work with the outlet.',
    body: {
      local_schema_version: note(maybe(date), 'the lowest is 2026-07-13'),
      device_id: maybe(text),
      store_id: maybe(text),
      client_shape_version: note(maybe(text), 'the lowest is 2026-10-18-use-credit-allocations'),
      stock_authority_capability: capability,
      max_store_protocol_version: maybe(integer),
      ...leftAlone({ local_fingerprint: note(maybe(text), 'of its tables: "sha256:" and 64 hex digits') }),
    },
    reply: {
      capability: { ok: note(flag, 'anything but true stops the sync of the device'), missing: [text] },
      sync_features: { oplog_changefeed: note(flag, 'the feed is on'), sales_native_oplog: flag },
      commerce_sales_aggregate: { effective: text, configured: text },
      stock_authority: AUTHORITY,
      store_protocol_version: protocolVersion,
      outbox_author_token: authorToken,
      client: {
        client_shape_version: orNull(text),
        drift: orNull({
          kind: note(
            oneOf(
              'client_schema_outdated',
              'stock_authority_update_required',
              'store_protocol_update_required',
              'remote_vs_local',
            ),
            'remote_vs_local makes the device repair itself, the others stop it',
          ),
          required: anything,
          actual: anything,
          upgrade_message: text,
        }),
      },
      drift_from_lock: note(anything, 'null'),
      required_shape: note(
        mapOf({ required_columns: mapOf({ types: [text] }) }),
        'the columns that a device must have, by table; only one whose `client_shape_version` is `required_shape_version` looks at it',
      ),
      required_shape_version: text,
      min_client_schema_version: date,
      min_client_shape_version: text,
      recommended_action: ACTION,
      device_action: ACTION,
      health_reasons: [{ code: text, message: text, detail: maybe(text) }],
      server_time: serverTime,
    },
  },
  'POST /sync/push': {
    about:
      'Customers come first in a request, then visits, then the rest. Each operation is saved or refused by itself, in the order sent.',
    body: {
      device: maybe(device),
      feed: placeTold,
      operations: [operation],
      ...leftAlone({ stock_authority_capability: capability }),
    },
    reply: {
      results: note([result], 'one for each operation'),
      feed: note(maybe({ cursor: position, mark }), 'the newest place, behind all that was saved'),
      server_time: serverTime,
    },
    refuses: {
      400: 'It is no batch.',
      409: refusal(
        'Nothing was saved. With `conflicts`, products or customers were changed elsewhere since: the device merges both, and sends all again. With `bootstrap_required`, this cloud does not know the place in the feed.',
        {
          ...start,
          conflicts: maybe([
            {
              id: note(text, 'of the operation'),
              server: note(mapOf(anything), 'the whole row'),
              client: note(mapOf(anything), 'what was sent'),
              message: maybe(text),
              server_version: orNull(integer),
            },
          ]),
        },
      ),
    },
  },
  'POST /sync/pull': {
    about:
      'What has changed: after a place in the feed, or while the feed is out of order after a time. Or the profiles of customers, page by page.',
    body: {
      device_id: maybe(text),
      protocol: note(maybe(oneOf('oplog')), 'asks by `cursor`; else `last_sync` counts'),
      cursor: note(maybe(text), 'digits; "0" is the start'),
      feed: placeTold,
      last_sync: maybe(time),
      has_unsent: note(maybe(flag), 'an upload before it did not get through'),
      sent_at: note(maybe(time), "by the device's clock"),
      hydrate_customer_profiles: note(maybe(flag), 'asks for profiles'),
      older_sales: note(maybe(flag), 'asks for the sales that a short download has left out, newest first'),
      older_sales_before: note(maybe(salePlace), '`next` of the page before'),
      profile_snapshot_after: note(maybe(profilePlace), '`next` of the page before'),
      ...leftAlone({ stock_authority_capability: capability }),
    },
    reply: anyOf(
      note(
        {
          ...page,
          protocol: oneOf('oplog'),
          cursor: note(position, 'digits: go on from there'),
          mark,
          store_catalog: maybe({ store_id: text, catalog_id: orNull(text), catalog_name: orNull(text) }),
          server_counts: note(maybe(counts), 'on the last page'),
        },
        'by cursor',
      ),
      note(
        {
          ...page,
          server_timestamp: note(time, 'all is sent up to here: the next `last_sync`'),
          feed: note(maybe({ cursor: position, mark }), 'on the last page: the newest place'),
        },
        'by time',
      ),
      note(
        {
          customer_profile_snapshot: {
            unavailable: flag,
            rows: [row('customer_profiles')],
            hasMore: maybe(flag),
            next: maybe(profilePlace),
          },
          server_time: serverTime,
        },
        'profiles',
      ),
      note(
        {
          older_sales: {
            changes: note([change], 'receipts, sales, the shares of payments in them, and their movements'),
            next: orNull(salePlace),
          },
          server_time: serverTime,
        },
        'older sales',
      ),
    ),
    refuses: {
      409: refusal('CURSOR_PAST_RETENTION, CURSOR_UNKNOWN: the device downloads the outlet again.', start),
      503: 'oplog_unavailable: the client asks by time instead.',
    },
  },
  'GET /stores/:storeId/bootstrap': {
    about:
      'All that a device needs of the outlet. With an `If-None-Match` that still holds, the answer is an empty 304. What the feed alone brings follows with the next pulls.',
    headers: CAPABILITIES,
    query: {
      device_id: maybe(text),
      has_unsent: note(maybe(oneOf('1')), 'as for a pull'),
      sent_at: maybe(time),
      recent: note(maybe(oneOf('1')), 'asks for a short download'),
      download: note(maybe(text), 'a random name, under which the till may ask for the rest of it'),
      lists: note(maybe(text), 'names of lists with commas between them: the others may be empty'),
    },
    reply: SNAPSHOT,
    refuses: {
      403: 'stock_authority_update_required, store_protocol_update_required: the client is too old, as `message` says.',
      404: 'There is no such outlet, and for no other reason: clients take it for an empty one.',
    },
  },
  'GET /stores/:storeId/bootstrap/rest': {
    about:
      'The rest of a short download whose line broke: the same answer, as it was when the till asked for it, after its first `after` bytes. They are counted unpacked.',
    query: { device_id: maybe(text), download: text, after: text },
    reply: file('text/plain'),
    refuses: { 410: 'The till begins anew, as with a cloud that does not know this call.' },
  },
  'GET /stores/:storeId/bootstrap/status': {
    query: {
      cursor: note(maybe(text), 'else "0"'),
      mark: note(maybe(text), 'that came with it'),
      device_id: maybe(text),
      ...leftAlone({ repair: maybe(text) }),
    },
    reply: {
      incremental_ok: note(flag, 'the feed would take this cursor'),
      snapshot_required: note(flag, 'it would not'),
      reason: orNull(text),
    },
  },
  'GET /sync/counts': { reply: counts },
  'POST /sync/health/heartbeat': {
    about: 'Also marks the device as seen.',
    body: {
      device_id: text,
      last_push_at: maybe(time),
      last_pull_at: maybe(time),
      last_error: maybe(text),
      pending_count: maybe(integer),
      waiting_count: maybe(integer),
      failed_count: maybe(integer),
      needs_review_count: maybe(integer),
      divergence_kinds: maybe([text]),
      last_digest_client: maybe(text),
      last_digest_server: maybe(text),
    },
  },
  'POST /stores/:storeId/protocol/upgrade': {
    body: { max_store_protocol_version: integer },
    reply: { upgrade_committed: note(flag, 'nothing but true counts'), store_protocol_version: protocolVersion },
    refuses: { 409: 'The app is too old.' },
  },
  'POST /logs/mobile-sync': {
    about: 'How a sync went.',
    body: {
      event: oneOf('mobile_sync_cycle'),
      ...leftAlone({
        payload: maybe({
          trigger: maybe(text),
          outcome: maybe(text),
          timestamp: maybe(time),
          deviceTimestamp: maybe(time),
          serverTimestamp: maybe(time),
          clockSkewMs: maybe(number),
          durationMs: maybe(number),
          queueDepthBefore: maybe(integer),
          queueDepthAfter: maybe(integer),
          processed: maybe(integer),
          succeeded: maybe(integer),
          failed: maybe(integer),
          errorMessage: maybe(text),
          cadenceIntervalMinutes: maybe(number),
          cadenceReason: maybe(text),
          overrideIntervalMinutes: maybe(number),
          overrideReason: maybe(text),
        }),
      }),
    },
  },
} satisfies CallShapes;
