// Of two changes to one thing the later one stands. Whoever loses is told once, in their inbox.
import { formatBusinessDate, formatBusinessMonth, formatStoreDate } from '#lib/calendar/index.ts';
import { formatCurrency, knownCurrency } from '#lib/money.ts';
import { quantityText, unitNameFor } from '#lib/quantity.ts';
import { weekdayLabel } from '#lib/trade/field/calendar.ts';
import { fieldWord } from '#lib/trade/field-words.ts';
import { orderNumber } from '#lib/trade/orders/order-reference.ts';
import { jobOf } from '#lib/trade/people/rights.ts';
import { asRecord, firstNumber, firstText } from '#lib/values.ts';
import { inOneLine } from '../contract/reading.ts';
import type { Call } from '../core/call.ts';
import type { Cloud, Replaced } from '../core/cloud.ts';
import type { Stored } from '../core/database.ts';
import { editedFields, pairOf, withLoaded } from '../core/field-changes.ts';
import { type TableName, tableOf } from '../core/tables.ts';
import { activeMemberships, currentOutletId, membershipOf } from '../members/access.ts';
import { displayName, senderText } from '../members/members.ts';
import { sendMessage } from './send.ts';

/**
 * Both people are user ids. Without a loser nobody is told, and without a winner the message is
 * sent in the loser's own name.
 */
interface Overruled {
  loser: string | null;
  winner: string | null;
  subject: string;
  body: string;
}

/** In the inbox that the loser reads at this outlet, or else at another of theirs. */
export function tellOverruled(cloud: Cloud, storeId: string, { loser, winner, subject, body }: Overruled): void {
  const memberOf = (userId: string) => membershipOf(cloud, storeId, userId) ?? activeMemberships(cloud, userId)[0];
  // Nobody is told of having overruled themselves, and somebody without an active membership has
  // no inbox to be told in.
  const member = loser && loser !== winner && memberOf(loser);
  if (!member) return;
  const content = {
    store_id: member.store_id,
    sender_member_id: (winner && memberOf(winner)?.id) || member.id,
    type: 'overruled_change',
    subject,
    body,
    priority: 'normal',
  };
  sendMessage(cloud, content, [member]);
}

type StoredRow = Record<string, Stored>;

/** What stands behind an id that people choose by its name. */
const CHOSEN: Partial<Record<string, 'price_books' | 'product_categories' | 'institutions' | 'departments'>> = {
  price_book_id: 'price_books',
  shelf_label_id: 'product_categories',
  institution_id: 'institutions',
  employer_institution_id: 'institutions',
  department_id: 'departments',
};

/**
 * These end in `_id` too, so they have to be handled before the rule that gives no text for ids.
 */
const PEOPLE = ['cashier_id', 'primary_owner_id'];

const CODED = ['delivery_settlement', 'delivery_payment_status'];

/** Null for what says nothing to people, such as an id. */
export function valueText(
  cloud: Cloud,
  storeId: string,
  { table, field, row }: { table: TableName; field: string; row: StoredRow },
) {
  const value = row[field] ?? null;
  if (value === null) return null;
  const store = cloud.db.get('stores', storeId);
  if (PEOPLE.includes(field)) return displayName(cloud, String(value));
  if (field === 'confirmed_delivery_at') return formatStoreDate(value, store?.timezone);
  if (pairOf(field).length > 1) return null;
  const currency = knownCurrency(store?.currency_code);
  // The figure is read from the whole row, whichever field was changed. Revenue is in cents; any
  // other target is counted in base units, so 240 with a conversion factor of 24 is told as 10 of
  // the target unit.
  if (table === 'outlet_product_sales_targets') {
    const target = firstNumber(row.target_value) ?? 0;
    if (row.metric_type === 'revenue') return formatCurrency(target, currency);
    const count = target / (firstNumber(row.conversion_factor) ?? 1);
    return `${quantityText(count)} ${unitNameFor(count, firstText(row.target_uom_name) ?? 'unit')}`;
  }
  if (field === 'delivery_pricing_policy')
    return formatCurrency(firstNumber(asRecord(value).flat_fee_cents) ?? 0, currency);
  const kind = tableOf(table).columns[field]?.spec.kind;
  // If the chosen record is not found, the field falls through to the next test, where its `_id`
  // ending gives null.
  const chosen = CHOSEN[field] && cloud.db.get(CHOSEN[field], String(value));
  if (chosen) return `“${chosen.name}”`;
  if (!kind || CODED.includes(field) || kind === 'flag' || kind === 'time' || kind === 'json' || field.endsWith('_id'))
    return null;
  if (kind === 'cents') return formatCurrency(firstNumber(value) ?? 0, currency);
  if (field === 'role') return `“${jobOf(String(value))?.title ?? value}”`;
  // Text is put on one line, because line breaks separate the sentences and records of a message.
  return kind === 'integer' ? String(value) : `“${inOneLine(String(value))}”`;
}

const routeName = (cloud: Cloud, routeId: Stored | undefined): string => {
  const { agent_user_id = null, weekday, route_date } = cloud.db.get('agent_routes', firstText(routeId)) ?? {};
  const day = weekday ? weekdayLabel(weekday) : route_date && formatBusinessDate(route_date);
  return `${displayName(cloud, agent_user_id)}, ${day}`;
};

type Namer = (cloud: Cloud, row: StoredRow) => unknown;

/** Of those that have no name of their own. */
const RECORD_NAMES: Partial<Record<TableName, Namer>> = {
  store_settings: ({ db }, row) => `The settings of ${db.get('stores', String(row.store_id))?.name}`,
  agent_targets: (cloud, { agent_user_id, month_start }) =>
    `${agent_user_id ? displayName(cloud, String(agent_user_id)) : 'Team default'}, ${formatBusinessMonth(String(month_start))}`,
  // An order and its transaction share one id, so the payment reference is looked up by the id of
  // the sale.
  sales: ({ db }, { id }) => `Order #${orderNumber(String(id), db.get('transactions', String(id))?.payment_ref)}`,
  store_members: (cloud, { user_id }) => displayName(cloud, firstText(user_id)),
  agent_routes: (cloud, { id }) => routeName(cloud, id),
  agent_route_stops: (cloud, { customer_id, route_id }) =>
    `${cloud.db.get('customers', firstText(customer_id))?.name} (${routeName(cloud, route_id)})`,
};

/**
 * A row without any name of its own, such as a price, is called by its product.
 */
function recordName(cloud: Cloud, { table, won }: Replaced): string {
  const product = cloud.db.get('products', firstText(won.product_id))?.name;
  return firstText(RECORD_NAMES[table]?.(cloud, won), won.name, won.display_name, product) ?? 'Something';
}

/**
 * For notes the result reads: You set the notes to “Gate 4”, then the winner's name with: set it
 * to “Gate 5” after that, and this is what counts.
 */
function sentenceOf(
  cloud: Cloud,
  storeId: string,
  { table, field, lost, won, winner, sentBy = null }: Replaced,
): string {
  const textOf = (name: string, row: StoredRow) => valueText(cloud, storeId, { table, field: name, row });
  // Whoever removed it reads what stands there now.
  const kept = field === 'deleted_at' ? editedFields(table).find((name) => textOf(name, won)) : field;
  const texts = [textOf(field, lost), kept && textOf(kept, won)];
  // Where one figure says too little, none is given.
  const [yours, theirs] = texts[0] === texts[1] && !won.deleted_at ? [] : texts;
  const name = fieldWord(kept ?? field);
  const you = lost.deleted_at ? 'removed it' : yours ? `set the ${name} to ${yours}` : `changed the ${name}`;
  // After “You removed it” the word “it” means the record, so the winner's part has to name the
  // field.
  const set = lost.deleted_at ? `set the ${name}` : 'set it';
  const changed = lost.deleted_at ? 'kept it' : 'changed it';
  const they = theirs ? `${set} to ${theirs}` : changed;
  const told = won.deleted_at ? 'has removed it' : `${they} after that`;
  return `You ${you}. ${displayName(cloud, winner)} ${told}${senderText(cloud, winner, sentBy)}, and this is what counts.`;
}

/** Whoever loses several fields to one person at once reads it in one message. */
export function tellLosers(cloud: Cloud, storeId: string, replaced: readonly Replaced[]): void {
  // One message for each pair of loser and winner, whatever number of fields and records lies
  // between them.
  for (const ofTwo of Map.groupBy(replaced, ({ loser, winner }) => `${loser} ${winner}`).values()) {
    const [{ loser, winner }] = ofTwo as [Replaced];
    // Records are told apart by the name that people read, so two with the same name share a
    // paragraph.
    const records = Map.groupBy(ofTwo, (each) => recordName(cloud, each));
    const [first = ''] = records.keys();
    const paragraphs = [...records].map(([name, fields]) => {
      const sentences = new Set(fields.map((each) => sentenceOf(cloud, storeId, each)));
      // The name heads a paragraph only if there are several; with one record the subject already
      // says it.
      return [...(records.size > 1 ? [`${name}:`] : []), ...sentences].join('\n');
    });
    // Three records of which the first is Hotels give “Hotels and 2 more”.
    const names = records.size > 1 ? `${first} and ${records.size - 1} more` : first;
    const subject = ofTwo.every(({ won }) => won.deleted_at) ? `Removed: ${names}` : `${names}: a later change counts`;
    tellOverruled(cloud, storeId, { loser, winner, subject, body: paragraphs.join('\n\n') });
  }
}

/** What a form changes stands, as it is the latest. It says what it held when it was opened, as `loaded`. */
export function answerForm(call: Call, answer: () => unknown): unknown {
  const { cloud, body, params } = call;
  // The list is filled while `answer` runs, so it is emptied first, or losses of an earlier call
  // would be told again. The result is not awaited: `answer` has to finish its writes before it
  // returns. If it throws, nobody is told.
  cloud.replaced = [];
  const result = withLoaded(cloud, body.loaded, answer);
  const storeId = firstText(params.storeId, params.outletId, currentOutletId(call)) ?? '';
  tellLosers(cloud, storeId, cloud.replaced);
  return result;
}
