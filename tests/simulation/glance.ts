// A look at a till after each of its cycles. What a person could read there then must be right already: as the cloud has
// it, but for what has not gone up or come down yet, and what was typed there as it was typed.
import { asRecord, firstNumber, isRecord, sumBy } from '#lib/values.ts';
import { isEdit, replacedFields } from '#services/outbox/edit-payload.ts';
import type { OutboxRow } from '#services/outbox/types.ts';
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

export class Glances {
  readonly #shop: Shop;
  /** The outlets as the cloud had them at a position of its log. */
  readonly #clouds = new Map<string, { head: number; figures: Figures }>();
  /** What each till was last found right with. */
  readonly #seen = new Map<Till, string>();

  constructor(shop: Shop) {
    this.#shop = shop;
  }

  #cloudOf(storeId: string): Figures {
    const { head } = this.#shop.cloud.cloud.log;
    const known = this.#clouds.get(storeId);
    if (known?.head === head) return known.figures;
    const figures = readCloud(this.#shop, storeId);
    this.#clouds.set(storeId, { head, figures });
    return figures;
  }

  /** What the cloud has for the till and the till has not fetched; null while it must download its outlet first. */
  async #readUnseen(till: Till): Promise<string | null> {
    const { cloud } = this.#shop.cloud;
    const [place] = await till.peek<{ cursor: string }>(
      `SELECT feed.value AS cursor FROM app_state feed JOIN app_state saved ON saved.key = 'store_bootstrap_metadata:' || ?1
       WHERE feed.key = 'sync:oplog_cursor:' || ?1
         AND NOT EXISTS (SELECT 1 FROM app_state WHERE key = 'sync:recovery_state:' || ?1)`,
      till.storeId,
    );
    const store = cloud.db.get('stores', till.storeId);
    if (!place || !store || !till.line.deviceId || Number(place.cursor) < cloud.log.floor) return null;
    const reader = { store, deviceId: till.line.deviceId };
    const entries = entriesBetween(cloud, reader, Number(place.cursor), cloud.log.head);
    return entries.map(({ entity_id, data }) => entity_id + data).join('\n');
  }

  /** Call when a cycle of the till has ended. */
  async look(till: Till): Promise<void> {
    if (await till.isWriting()) return;
    const open = await till.peek<OutboxRow>(OPEN);
    const problems = await this.#findLost(till, open);
    const unseen = await this.#readUnseen(till);
    const state = [this.#shop.cloud.cloud.log.head, unseen?.length, ...open.map(({ id }) => id)].join();
    if (unseen !== null && !till.isDamaged && this.#seen.get(till) !== state) {
      this.#seen.set(till, state);
      problems.push(...(await this.#compare(till, open, unseen)));
    }
    for (const problem of problems) {
      this.#shop.time.note(till.name, `READS WRONG: ${problem}`);
      this.#shop.problems.push(`${till.name}, after a cycle: ${problem}`);
    }
  }

  async #compare(till: Till, open: OutboxRow[], unseen: string): Promise<string[]> {
    const parked = await till.peek<OutboxRow>(`SELECT '' AS entity_id, payload FROM sync_dead_letters`);
    const inMotion = unseen + [...open, ...parked].map(({ entity_id, payload }) => entity_id + payload).join('\n');
    const inCloud = this.#cloudOf(till.storeId);
    const unsentOf = unsentStock(open, till.storeId);
    const problems: string[] = [];
    for (const [view, sql] of VIEWS) {
      const here = byKey(await till.peek<Row>(sql, till.storeId));
      const isStock = STOCK_VIEWS.includes(view);
      for (const key of new Set([...here.keys(), ...inCloud(view).keys()])) {
        const [row, there] = [here.get(key), inCloud(view).get(key)];
        const ids = [key, ...OWNERS.map((owner) => (row ?? there)?.[owner])].filter(Boolean);
        const moving = isStock ? unseen : inMotion;
        if (
          ids.some((id) =>
            String(id)
              .split(' ')
              .some((part) => moving.includes(part)),
          )
        )
          continue;
        const expected = isStock && there ? { ...there, quantity: Number(there.quantity) + unsentOf(key) } : there;
        const found = difference(row, expected);
        if (found) problems.push(`${view} ${key} ${found}`);
      }
    }
    return problems;
  }

  /** What a person has typed stands on their till until it has gone up, whatever the cloud sends meanwhile. */
  async #findLost(till: Till, open: OutboxRow[]): Promise<string[]> {
    const typed = new Map<string, { table: string; id: string; column: string; value: unknown }>();
    for (const { entity_type: table, payload } of open) {
      const sent = asRecord(payload);
      const { id } = sent;
      if (typeof id !== 'string' || !isEdit(sent)) continue;
      for (const column of replacedFields(sent))
        typed.set(`${table} ${id} ${column}`, { table, id, column, value: sent[column] });
    }
    const problems: string[] = [];
    for (const [what, { table, id, column, value }] of typed) {
      const [stored] = await till.peek<Row>(`SELECT * FROM ${table} WHERE id = ?`, id);
      const found = stored?.[column];
      if (
        stored &&
        !isRecord(value) &&
        String(found ?? null) !== String(typeof value === 'boolean' ? Number(value) : value)
      )
        problems.push(`${what} reads ${found}, though ${value} was typed and not sent yet`);
    }
    return problems;
  }
}

/** Answers what the cloud has still to hear of a product on the floor, or of "van product". */
function unsentStock(open: OutboxRow[], storeId: string) {
  const moves = open
    .filter(({ entity_type }) => entity_type === 'inventory')
    .map(({ entity_id, payload }) => {
      const { location_id, quantity_change } = asRecord(payload);
      const productId = entity_id.split(':').at(-1);
      const isOnFloor = !location_id || location_id === floorId(storeId);
      return { key: isOnFloor ? productId : `${location_id} ${productId}`, change: firstNumber(quantity_change) ?? 0 };
    });
  return (key: string) =>
    sumBy(
      moves.filter((move) => move.key === key),
      ({ change }) => change,
    );
}
