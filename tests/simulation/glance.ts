// A look at a till after each of its cycles. What a person could read there then must be right already: as the cloud has
// it, but for what has not gone up or come down yet, and what was typed there as it was typed.
import { errorThen, parseTimeMs } from '#lib/time.ts';
import { isAtOrPast } from '#lib/trade/orders/fulfillment-stage.ts';
import { asRecord, firstNumber, firstText, isRecord, sumBy } from '#lib/values.ts';
import { isEdit, replacedFields } from '#services/outbox/edit-payload.ts';
import { isInDoubt } from '#services/outbox/rules.ts';
import type { OutboxRow } from '#services/outbox/types.ts';
import type { LogEntry } from '../../cloud/core/change-log.ts';
import type { Cloud } from '../../cloud/core/cloud.ts';
import { survivorId } from '../../cloud/core/rows.ts';
import { floorId } from '../../cloud/stock/locations.ts';
import { entriesBetween } from '../../cloud/sync/feed.ts';
import { byKey, difference, readCloud } from './audit.ts';
import type { Figures, Row } from './room.ts';
import { VIEWS } from './rooms.ts';
import type { Shop } from './shop.ts';
import type { Till } from './till.ts';

const OPEN = `SELECT * FROM sync_queue WHERE sync_status <> 'synced' ORDER BY rowid`;

/** The columns by which a figure belongs to a record. */
const OWNERS = ['sale', 'sale_id', 'transaction_id', 'payment', 'visit_id'];

const STOCK_VIEWS = ['stock', 'floor', 'van'];

/** Long lists that come with their sale. Closing time is soon enough for them. */
const LEFT_FOR_CLOSING = ['sale line', 'order line', 'movement'];

const GLANCED = [...VIEWS].filter(([view]) => !LEFT_FOR_CLOSING.includes(view));

/** What the cloud has for a till that the till has not fetched. */
interface Unseen {
  cursor: number;
  entries: LogEntry[];
}

type ClockTimes = Pick<OutboxRow, 'clock_ahead_ms' | 'clock_set_ms'>;

/** When a till wrote something, whatever its clock has been set to since. */
const wroteAt = ({ skewMs, setMs }: Till, time: unknown, { clock_ahead_ms, clock_set_ms }: ClockTimes): number =>
  (parseTimeMs(time) ?? 0) - errorThen(clock_ahead_ms, skewMs, setMs - (clock_set_ms ?? setMs));

/** All that the rows name. */
const idsIn = (rows: readonly { entity_id: string; data?: string; payload?: string }[]) =>
  new Set(
    rows.flatMap(({ entity_id, data, payload }) => `${entity_id} ${data ?? payload}`.match(/[\da-f-]{36}/g) ?? []),
  );

export class Glances {
  readonly #shop: Shop;
  /** The outlets as the cloud had them at a position of its log. */
  readonly #clouds = new Map<string, { head: string; figures: Figures }>();
  /** What each till was last found right with. */
  readonly #seen = new Map<Till, string>();

  constructor(shop: Shop) {
    this.#shop = shop;
  }

  get #cloud(): Cloud {
    return this.#shop.cloud.cloud;
  }

  #outlet(storeId: string): Figures {
    const { log } = this.#cloud;
    const head = `${log.head} ${log.markAt(log.head)}`;
    const known = this.#clouds.get(storeId);
    if (known?.head === head) return known.figures;
    const figures = readCloud(this.#shop, storeId);
    this.#clouds.set(storeId, { head, figures });
    return figures;
  }

  /** An error of a minute passes for a slow line, so a clock that was moved by that may have dated it either way. */
  #isSinceSetBack(till: Till, row: OutboxRow): boolean {
    const byErrorThen = (parseTimeMs(row.created_at) ?? 0) - (row.clock_ahead_ms ?? -Infinity);
    return Math.min(wroteAt(till, row.created_at, row), byErrorThen) > this.#shop.backup.putBackAt;
  }

  /** Whether the till has yet to hear that the cloud was set back, or to send again what is lost. */
  async #isAhead(till: Till): Promise<boolean> {
    // A look into its file would end what its page is writing.
    if (await till.isWriting()) return true;
    const [place] = await till
      .peek<{ cursor: string; mark: string | null; isRecovering: number }>(
        `SELECT marks.value ->> '$[#-1].cursor' AS cursor, marks.value ->> '$[#-1].mark' AS mark,
           EXISTS (SELECT 1 FROM app_state WHERE key = 'sync:recovery_state:' || ?1) AS isRecovering
         FROM (SELECT 1) LEFT JOIN app_state marks ON marks.key = 'unsent:feed_marks:' || ?1`,
        till.storeId,
      )
      .catch(() => []);
    if (!place || place.isRecovering) return true;
    if ((await till.peek<OutboxRow>(OPEN)).some((row) => !this.#isSinceSetBack(till, row))) return true;
    // What a device is told begins with the entry's own mark.
    return place.mark !== null && this.#cloud.log.markAt(Number(place.cursor)) !== place.mark.split('.')[0];
  }

  /**
   * Null while the till must download its outlet first, and read what follows that. Also while the cloud lacks what a till has yet to send again: by
   * an event the others may have heard of it.
   */
  async #readUnseen(till: Till): Promise<Unseen | null> {
    const [place] = await till.peek<{ cursor: string }>(
      `SELECT feed.value AS cursor
       FROM app_state feed JOIN app_state saved ON saved.key = 'store_bootstrap_metadata:' || ?1
       WHERE feed.key = 'sync:oplog_cursor:' || ?1
         AND NOT EXISTS (SELECT 1 FROM app_state WHERE key IN ('sync:recovery_state:' || ?1, 'sync:rows_in_doubt:' || ?1))`,
      till.storeId,
    );
    for (const each of this.#shop.backup.putBackAt > 0 ? this.#shop.tills : [])
      if (await this.#isAhead(each)) return null;
    const { deviceId } = till.line;
    const [store, cursor] = [this.#cloud.db.get('stores', till.storeId), Number(place?.cursor)];
    if (!place || !store || !deviceId || cursor < this.#cloud.log.floor) return null;
    const between = { after: cursor, upTo: this.#cloud.log.head };
    return { cursor, entries: entriesBetween(this.#cloud, { store, deviceId, hidden: [] }, between) };
  }

  /** Call when a cycle of the till has ended. */
  async look(till: Till): Promise<void> {
    if (await till.isWriting()) return;
    const open = await till.peek<OutboxRow>(OPEN);
    // Of what goes up once more, the cloud may have given the till a later state before it was set back.
    const problems = await findLost(
      till,
      open.filter((row) => this.#isSinceSetBack(till, row)),
    );
    const unseen = await this.#readUnseen(till);
    const state = [this.#cloud.log.head, unseen?.cursor, ...open.map(({ id }) => id)].join();
    if (unseen && !till.isDamaged && this.#seen.get(till) !== state) {
      this.#seen.set(till, state);
      problems.push(...(await this.#compare(till, open, unseen)));
    }
    for (const problem of problems) {
      this.#shop.time.note(till.name, `READS WRONG: ${problem}`);
      this.#shop.problems.push(`${till.name}, after a cycle: ${problem}`);
    }
  }

  async #compare(till: Till, open: OutboxRow[], unseen: Unseen): Promise<string[]> {
    const parked = await till.peek<{ entity_id: string; payload: string; isEarly: number }>(
      `SELECT '' AS entity_id, payload, error_message = 'DEFERRED_SAVED_SINCE' AS isEarly FROM sync_dead_letters`,
    );
    // They are written once the till has fetched the rest.
    const early = idsIn(parked.filter(({ isEarly }) => isEarly));
    const named = idsIn([...unseen.entries, ...open, ...parked]);
    // An upload may name a customer who was merged into another by the same request.
    const inMotion = new Set([...named, ...[...named].map((id) => survivorId(this.#cloud, 'customers', id))]);
    const isMoving = (ids: string) => ids.split(' ').some((id) => inMotion.has(id));
    const inCloud = this.#outlet(till.storeId);
    const readingsOf = stockReadings(this.#cloud, open, till, unseen.cursor, await findTold(till, unseen));
    // Until the till hears of it, it counts on. The cloud keeps no stock of it that could be compared.
    const isWithdrawn = (key: string) =>
      unseen.entries.some(
        ({ table_name, operation, entity_id }) =>
          table_name === 'products' && operation === 'delete' && key.endsWith(entity_id),
      );
    const problems: string[] = [];
    for (const [view, sql] of GLANCED) {
      const here = byKey(await till.peek<Row>(sql, till.storeId));
      for (const key of new Set([...here.keys(), ...inCloud(view).keys()])) {
        const [row, there] = [here.get(key), inCloud(view).get(key)];
        if (![key, ...OWNERS.map((owner) => String((row ?? there)?.[owner] ?? key))].some(isMoving)) {
          const found = difference(row, there);
          if (found) problems.push(`${view} ${key} ${found}`);
        } else if (
          row &&
          STOCK_VIEWS.includes(view) &&
          !key.split(' ').every((id) => early.has(id)) &&
          !isWithdrawn(key)
        ) {
          const readings = readingsOf(view, key);
          if (readings.length > 0 && !readings.includes(Number(row.quantity)))
            problems.push(`${view} ${key} quantity is ${row.quantity}, and may be ${readings.join(' or ')}`);
        }
      }
    }
    return problems;
  }
}

interface Told {
  place: string;
  change: number;
  heardAt: number;
}

/** What the till was told in an answer, and the feed still has to bring: a delivery that was received there. */
async function findTold(till: Till, { entries }: Unseen): Promise<Told[]> {
  const moved = entries.filter(({ table_name }) => table_name === 'inventory_adjustments');
  const ids = JSON.stringify(moved.map(({ entity_id }) => entity_id));
  const sql = `SELECT id FROM inventory_adjustments WHERE reference_type IN ('consignment', 'transfer')
    AND id IN (SELECT value FROM json_each(?))`;
  const known = new Set((await till.peek<{ id: string }>(sql, ids)).map(({ id }) => id));
  return moved
    .filter(({ entity_id }) => known.has(entity_id))
    .map(({ data, position }) => {
      const { location_id, product_id, quantity_change } = asRecord(data);
      const place = `${location_id ?? floorId(till.storeId)} ${product_id}`;
      return { place, change: firstNumber(quantity_change) ?? 0, heardAt: position };
    });
}

/** What a person has typed stands on their till until it has gone up, whatever the cloud sends meanwhile. */
async function findLost(till: Till, open: OutboxRow[]): Promise<string[]> {
  const typed = new Map<string, { table: string; id: string; column: string; value: unknown }>();
  for (const { entity_type: table, payload } of open) {
    const sent = asRecord(payload);
    if (table === 'transactions') {
      const { id, payment_status } = asRecord(sent.transaction);
      // Payments settle a sale in other ways too, but no one takes back a void.
      const [column, value] = ['payment_status', 'cancelled'];
      if (payment_status === value) typed.set(`sale ${id}`, { table, id: String(id), column, value });
    } else if (isEdit(sent) && typeof sent.id === 'string') {
      const { id } = sent;
      // A void that follows ends the order, and goes up by itself.
      for (const column of replacedFields(sent).filter((name) => name !== 'lifecycle_status'))
        typed.set(`${table} ${id} ${column}`, { table, id, column, value: sent[column] });
    }
  }
  // Whatever stage was typed before that, and whoever was to pack it, the order is off.
  const cancelled = `SELECT entity_id AS id FROM sync_queue WHERE entity_type = 'order_cancellations'
    UNION SELECT id FROM sales WHERE lifecycle_status IN ('cancelled', 'voided')`;
  for (const { id } of await till.peek<Row>(cancelled))
    for (const column of ['fulfillment_status', 'cashier_id']) typed.delete(`sales ${id} ${column}`);
  const problems: string[] = [];
  for (const [what, { table, id, column, value }] of typed) {
    const [stored] = await till.peek<Row>(`SELECT * FROM ${table} WHERE id = ?`, id);
    const wanted = String(typeof value === 'boolean' ? Number(value) : value);
    if (!stored || isRecord(value)) continue;
    const found = String(stored[column]);
    // The next step may be settled while the one before it waits in Review.
    const isFurther = column === 'fulfillment_status' && isAtOrPast(found, wanted);
    if (found !== wanted && !isFurther)
      problems.push(`${what} reads ${found}, though ${wanted} was typed and not sent yet`);
  }
  return problems;
}

/**
 * Answers what a place may read for a product, by the keys of the views: the cloud's figure at any moment since the till
 * last fetched, with what the cloud had not heard from the till by then. Whoever counted since has seen that, which the
 * till may have been told. Nothing where the log no longer says.
 */
function stockReadings({ db }: Cloud, open: OutboxRow[], till: Till, cursor: number, told: Told[]) {
  const { storeId } = till;
  // Whoever voids a sale again before the backup is back has made the same movement twice, and it counts once.
  const byMovement = new Map(open.map((row) => [firstText(asRecord(row.payload).adjustment_id) ?? row.id, row]));
  const moves = [...byMovement.values()]
    .filter(({ entity_type }) => entity_type === 'inventory')
    .map(
      ({
        id: operationId,
        entity_id,
        payload,
        sync_status,
        last_error,
        conflict_resolution,
        clock_ahead_ms,
        clock_set_ms,
      }) => {
        const { adjustment_id, location_id, quantity_change, timestamp } = asRecord(payload);
        const id = firstText(adjustment_id);
        const heard = db.first<LogEntry>(
          `SELECT * FROM change_log WHERE table_name = 'inventory_adjustments' AND entity_id = ? ORDER BY position LIMIT 1`,
          id,
        );
        const heardAt = heard?.position;
        const place = `${location_id ?? floorId(storeId)} ${entity_id.split(':').at(-1)}`;
        const isHeard = db.get('inventory_adjustments', id) !== undefined;
        // Another till has packed or undone the same sale, or the cloud refused what it had taken before. The till can't
        // know until the feed has told it.
        const answer = asRecord(db.get('saved_answers', `operation:${operationId}`)?.answer);
        const isAnothers = (heard?.at_ms ?? Infinity) < (parseTimeMs(answer.server_timestamp) ?? Infinity);
        const isMisled =
          isHeard &&
          (heardAt ?? 0) > cursor &&
          (isAnothers ||
            conflict_resolution !== null ||
            till.line.refused.has(operationId) ||
            !isInDoubt({ sync_status, last_error }));
        return {
          place,
          isMisled,
          change: firstNumber(quantity_change) ?? 0,
          heardAt: heardAt ?? (isHeard ? 0 : Infinity),
          madeAt: wroteAt(till, timestamp, { clock_ahead_ms, clock_set_ms }),
        };
      },
    );

  return (view: string, key: string): number[] => {
    const [locationId = '', productId = ''] = view === 'van' ? key.split(' ') : [floorId(storeId), key];
    const [table, column] =
      view === 'stock' ? (['inventory', 'quantity'] as const) : (['inventory_balances', 'quantity_base'] as const);
    const states = db.all<{ position: number; quantity: number }>(
      `SELECT position, data ->> '$.${column}' AS quantity FROM change_log
       WHERE table_name = ? AND instr(entity_id, ?) > 0 AND coalesce(data ->> '$.location_id', ?) = ?
         AND coalesce(data ->> '$.store_id', ?) = ? ORDER BY position`,
      table,
      productId,
      locationId,
      locationId,
      storeId,
      storeId,
    );
    const last = states.findLast(({ position }) => position <= cursor);
    if (!last) return [];
    const ofPlace = moves.filter(({ place }) => place === `${locationId} ${productId}`);
    if (ofPlace.some(({ isMisled }) => isMisled)) return [];
    // The till may know of an earlier count than the last.
    const countTimes = db.column<string>(
      `SELECT created_at FROM inventory_adjustments
       WHERE reference_type = 'count' AND product_id = ? AND coalesce(location_id, ?) = ? AND store_id = ?`,
      productId,
      locationId,
      locationId,
      storeId,
    );
    const since = [{ ...last, position: cursor }, ...states.filter(({ position }) => position > cursor)];
    const toldOfPlace = told.filter(({ place }) => place === `${locationId} ${productId}`);
    const readings = since.flatMap(({ position, quantity }) => {
      const toldSince = toldOfPlace.filter(({ heardAt }) => heardAt > position);
      const unheard = ofPlace.filter(({ heardAt }) => heardAt > position);
      const uncounted = countTimes.map((countedAt) =>
        unheard.filter(({ madeAt }) => madeAt > (parseTimeMs(countedAt) ?? 0)),
      );
      return [unheard, ...uncounted].flatMap((moves) =>
        [[], toldSince].map((more) => quantity + sumBy([...moves, ...more], ({ change }) => change)),
      );
    });
    return [...new Set(readings)];
  };
}
