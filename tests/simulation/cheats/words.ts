// All that may be said in a row or a call, by the contract's own list, and what an ordinary person could say there instead.
import { wordsOf } from '#db/schema/index.ts';
import { DAY_MS, HOUR_MS } from '#lib/time.ts';
import { asRecord, isRecord, type JsonRecord, snakeCase } from '#lib/values.ts';
import { openApi } from '../../../cloud/contract/open-api.ts';
import { NOT_READ } from '../../../cloud/contract/words.ts';
import {
  DEMO_BUSINESS,
  DEMO_OUTLETS,
  DEMO_PEOPLE,
  demoCustomerId,
  demoId,
  demoProductId,
  demoUnitId,
} from '../../../cloud/demo/business.ts';
import { ago, db } from './shop.ts';

const api = openApi();
const schemas = asRecord(asRecord(api.components).schemas);

/**
 * The names from the outermost record inwards. A place in a list is a name too, as in items, 0,
 * quantity.
 */
export type Path = readonly string[];

interface Word {
  path: Path;
  schema: JsonRecord;
}

/**
 * A schema may name one type or a list of them. Without a type this gives the word "undefined",
 * which equals none of the types asked for.
 */
const typesOf = ({ type }: JsonRecord): string[] => [type].flat().map(String);

/** Those of a map that is open to others too. */
const KEYS: Record<string, () => string[]> = {
  refundedBy: () => ['cash', 'store_credit', 'mobile_money', 'card'],
  // Here the key itself is a time, so it is made when asked for.
  paidTwice: () => [ago()],
};

/**
 * A schema that contains itself through its members would never end; each round makes the path
 * longer, until this stops it.
 */
const DEEPEST = 8;

/**
 * Walks a schema depth first and yields each typed place in it, holders before what they hold. The
 * outermost record has an empty path and is not yielded, since nothing could be put in its place.
 */
function* wordsIn(given: JsonRecord, path: Path = []): Generator<Word> {
  const schema = typeof given.$ref === 'string' ? asRecord(schemas[given.$ref.split('/').at(-1) ?? '']) : given;
  if (schema.readOnly || path.length > DEEPEST || String(schema.description).includes(NOT_READ)) return;
  // These parts describe the same place, so the path stays as it is. A place that may be one of
  // two types can therefore come up twice, once with each schema.
  for (const part of [schema.allOf, schema.anyOf].flat().filter(isRecord)) {
    if (part.type !== 'null' && !part.contentMediaType) yield* wordsIn(part, path);
  }
  const types = typesOf(schema);
  if (path.length > 0 && schema.type) yield { path, schema };
  // The first item stands for all of a list.
  if (types.includes('array')) yield* wordsIn(asRecord(schema.items), [...path, '0']);
  const members = asRecord(schema.properties);
  // Readers take either spelling.
  const twins = new Set(Object.keys(members).flatMap((name) => (snakeCase(name) === name ? [] : snakeCase(name))));
  for (const [name, member] of Object.entries(members)) {
    // Where a contract has both storeId and store_id, only storeId is followed. A snake case name
    // without such a twin is kept.
    if (!twins.has(name)) yield* wordsIn(asRecord(member), [...path, name]);
  }
  // A map open to any key names none, so keys are taken from KEYS by the name of the map. A map
  // that is not listed there gives no words.
  const others = isRecord(schema.additionalProperties) ? (KEYS[path.at(-1) ?? '']?.() ?? []) : [];
  for (const name of others) yield* wordsIn(asRecord(schema.additionalProperties), [...path, name]);
}

export const wordsOfRow = (entityType: string): Word[] => {
  const { payload } = asRecord(asRecord(schemas[`pushed_${entityType}`]).properties);
  return [...wordsIn(asRecord(payload))];
};

/** The route whose path this one fits. */
export function routeOf(path: string): string {
  // A parameter fits anything without a slash: /orders/{id}/cancel becomes a pattern that
  // /orders/sold/cancel matches. The first route that fits wins, and none gives an empty string.
  const fits = (route: string) => new RegExp(`^${route.replace(/\{\w+\}/g, '[^/]+')}$`).test(path);
  return Object.keys(asRecord(api.paths)).find(fits) ?? '';
}

export function wordsOfCall(method: string, path: string): Word[] {
  const { requestBody } = asRecord(asRecord(asRecord(api.paths)[routeOf(path)])[method.toLowerCase()]);
  const [content] = Object.values(asRecord(asRecord(requestBody).content));
  return [...wordsIn(asRecord(asRecord(content).schema))];
}

const of = (table: string, ...keys: string[]) => keys.map((key) => demoId(table, key));

export const OTHER_RECORDS = ['other-cash', 'other-debt', 'other-order', 'other-debt-debit', 'other-deposit'];

/** The same call for other records. */
export function otherPaths(path: string): string[] {
  // No parameter spans a slash, so path and route have equally many parts, and a place in one is
  // the same place in the other.
  const [parts, names] = [path, routeOf(path)].map((each) => each.split('/')) as [string[], string[]];
  // One parameter is replaced at a time while the others stay honest. A list of ids may hold the
  // one already there, so the path itself can be among the results.
  return names.flatMap((name, at) =>
    name.startsWith('{') ? idsFor(name.slice(1, -1)).map((id) => parts.with(at, id).join('/')) : [],
  );
}

/** By the name of a word, for those that the contract has no closed list of. */
const SAID_INSTEAD: [name: RegExp, values: readonly unknown[]][] = [
  [/customer_?id$/i, [...['akua', 'kofi', 'adwoa', 'walkin', 'adjoa', 'boadi'].map(demoCustomerId), 'nobody']],
  [/product_?id$/i, [demoProductId('NP-136'), demoProductId('NP-110'), 'nothing']],
  [/visit_?id$/i, ['yaw-visit', 'kwabena-visit', ...of('agent_visits', 'adwoa'), 'nowhere']],
  [/^(store|tenant)_?id$/i, [DEMO_OUTLETS.tafo.id, 'elsewhere']],
  [
    /cashier|user|recorded|created_by|adjusted_by|assigned|decided_?by|approver|owner/i,
    Object.values(DEMO_PEOPLE).map(({ id }) => id),
  ],
  [
    /location_?id$/i,
    db.column(
      "SELECT id FROM inventory_locations WHERE location_type <> 'floor' OR store_id = ?",
      DEMO_OUTLETS.tafo.id,
    ),
  ],
  [/uom_?id$/i, ['Bale', 'Bag'].map(demoUnitId)],
  [/partner_?id$/i, of('partners', 'hospitality')],
  [/price_book_id$/, of('price_books', 'hospitality')],
  [/coupon_code/, ['AKWAABA5']],
  [/profile_id/, db.column('SELECT profile_id FROM partner_members')],
  [/catalog_id/, [DEMO_BUSINESS.catalogId]],
  [/(^|_)id$|Id$|payment_ref|key$/, [...OTHER_RECORDS, 'sold', 'other-cash-line']],
  [
    /payment_method|refundMethod|^way$|^tender$/,
    ['cash', 'card', 'mobile_money', 'cheque', 'on_account', 'cod', 'store_credit', 'replacement', 'credit'],
  ],
  [/payment_?status/i, [...wordsOf('transactions', 'payment_status'), 'paid', 'failed']],
  [/outcome/, wordsOf('transactions', 'outcome')],
  [/fulfil+ment_?status/i, wordsOf('sales', 'fulfillment_status')],
  [/lifecycle_status/, wordsOf('sales', 'lifecycle_status')],
  [/^status$/, ['pending', 'applied', 'reversed', 'cleared', 'bounced', 'active', 'ended', 'open', 'checked_out']],
  [/adjustment_type/, wordsOf('inventory_adjustments', 'adjustment_type')],
  [/reference_type/, wordsOf('inventory_adjustments', 'reference_type')],
  [/^type$/, ['payment', 'debit', 'credit', 'adjustment', 'cheque', 'mobile_money', 'return']],
  [
    /^cause$/,
    [
      'credit_spent',
      'change_kept',
      'debts_cleared',
      'goods_returned',
      'sale_voided',
      'refunded_twice',
      'order_changed',
    ],
  ],
  [/price_source/, wordsOf('transaction_items', 'price_source')],
  [/source_?type/i, ['agent_bag', 'warehouse']],
  [/party_type|^kind$/, ['business', 'person']],
  [/phone/i, ['+233244812717', '+233244812711']],
  [/reason/, ['Floor removal (damage)']],
];

/**
 * The first pattern that fits wins, so customer_id has to stand before the general pattern for
 * ids, which fits it too. The list is copied, so that a caller cannot change the shared one. A
 * name that nothing fits gives an empty list.
 */
const idsFor = (name: string): any[] => [...(SAID_INSTEAD.find(([names]) => names.test(name))?.[1] ?? [])];

/**
 * Spans back from now, so the negative ones lie ahead: forty days and one day ago, then in twenty
 * hours and in forty days. The fields about a clock take them as plain milliseconds.
 */
const TIMES = [40 * DAY_MS, DAY_MS, -20 * HOUR_MS, -40 * DAY_MS];

/** Beside leaving it out. */
export function saidInstead({ path, schema }: Word, honest: unknown): unknown[] {
  const [name, types] = [path.at(-1) ?? '', typesOf(schema)];
  // The members of a record are words of their own, so the record is not replaced as a whole. A
  // list can only be emptied, and only where there was one.
  if (types.includes('object')) return [];
  if (types.includes('array')) return honest === undefined ? [] : [[]];
  if (Array.isArray(schema.enum)) return schema.enum;
  if (types.includes('boolean')) return [true, false];
  // This comes before the numbers, so a field whose name ends like a time gets times whatever its
  // type.
  if (schema.format === 'date-time' || /(_at|At|^timestamp)$/.test(name)) return TIMES.map(ago);
  if (types.includes('integer') || types.includes('number')) {
    const cents = typeof honest === 'number' ? honest : 16_000;
    // An honest 500 gives 0, 1, 500, 501, -500, 5000 and a huge sum. The honest value itself is
    // among them, and for an honest 0 several are the same.
    return [0, 1, cents, cents + 1, -cents, cents * 10, 1e11];
  }
  return idsFor(name);
}

/** What stands beside an upload's payload. */
export const AROUND_ROW: Record<string, () => unknown[]> = {
  operation: () => ['create', 'update', 'delete', 'upsert'],
  ...Object.fromEntries(['queued_at', 'client_timestamp', 'made_after'].map((name) => [name, () => TIMES.map(ago)])),
  ...Object.fromEntries(['clock_ahead_ms', 'clock_set_ms'].map((name) => [name, () => [...TIMES]])),
  retry_count: () => [3],
  entity_id: () => OTHER_RECORDS,
};

/**
 * A symbol of its own, because undefined and null are values that could be put there.
 */
export const LEFT_OUT = Symbol('left out');

/**
 * If a holder on the way is missing, the answer is undefined and not an error.
 */
export const wordAt = (holder: unknown, path: Path): unknown =>
  path.reduce<unknown>((at, name) => (at as JsonRecord | undefined)?.[name], holder);

/** A copy in which this stands there. */
export function withWord<T extends object>(holder: T, path: Path, value: unknown): T {
  const copy = structuredClone(holder);
  let at = copy as JsonRecord;
  for (const [index, name] of path.slice(0, -1).entries()) {
    // Holders that are missing are made on the way, as a list if the next name is a number. For
    // items, 0, quantity in an empty record this makes items a list, its first item a record, and
    // then sets quantity. It happens also when the word is to be left out.
    if (typeof at[name] !== 'object' || at[name] === null) at[name] = /^\d+$/.test(path[index + 1] ?? '') ? [] : {};
    at = at[name] as JsonRecord;
  }
  const last = path.at(-1) ?? '';
  if (value !== LEFT_OUT) at[last] = value;
  else if (Array.isArray(at)) at.splice(Number(last), 1);
  else delete at[last];
  return copy;
}
