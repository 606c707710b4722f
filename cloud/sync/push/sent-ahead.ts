// Whoever works on a shared till or phone can read what waits there, and send it first in other words. But whoever hears of a
// colleague's work can also claim it later. The first word stands, and those who run the outlet read what each of the two says.

import { formatCurrency } from '#lib/money.ts';
import { withoutDust } from '#lib/quantity.ts';
import { parseTimeMs } from '#lib/time.ts';
import { listedStockId } from '#lib/trade/goods/movement-ids.ts';
import { OF_SALE } from '#lib/trade/goods/movement-kinds.ts';
import { readStockCount } from '#lib/trade/goods/stock-count.ts';
import { IN_CASH, PAYMENT_ENTRIES } from '#lib/trade/money/payment-methods.ts';
import { refundedCents } from '#lib/trade/money/refunds.ts';
import { isShortRefund, planShortSupply } from '#lib/trade/orders/short-supply.ts';
import { customerPhonesMatch } from '#lib/trade/people/phone-keys.ts';
import { asRecord, firstNumber, firstText, type JsonRecord } from '#lib/values.ts';
import { isSameMoment, LONGEST_DELAY_MS } from '../../core/device-clock.ts';
import { fieldChanges } from '../../core/field-changes.ts';
import { survivorId } from '../../core/rows.ts';
import { isTableName, type Row } from '../../core/tables.ts';
import { visitText } from '../../field/visits.ts';
import { displayName, senderText, uploadsOf } from '../../members/members.ts';
import { hasUsed } from '../../members/sign-ins.ts';
import { tellOfMadeUp } from '../../messages/made-up.ts';
import { saleNumber } from '../../messages/sale-number.ts';
import { withPhone } from '../../messages/send.ts';
import { orderOf, tellOfTwo } from '../../messages/taken-orders.ts';
import { expectedCash } from '../../sales/late-payments.ts';
import { foundIn, orderedLinesOf, quantitiesOf, ROUNDING_CENTS, soldOf, TOLERANCE } from '../../sales/lines.ts';
import { isReturn, isVoided } from '../../sales/returns.ts';
import { cashAtTill, isTakenHome } from '../../sales/sale-state.ts';
import { isForLater } from '../../sales/transactions.ts';
import { floorId } from '../../stock/locations.ts';
import { stockBefore } from '../../stock/movements.ts';
import { mayLackRecords } from '../feed.ts';
import { isStillCalled } from './account-holders.ts';
import { wasRemovedUnseen } from './late-edits.ts';
import { linesIn } from './new-sale.ts';
import {
  type AuthoredOperation,
  answerId,
  cameBackMerged,
  isClockMeasured,
  recordIdIn,
  requestHash,
  sentRowOf,
  wordsOf,
} from './operation.ts';
import { saleIdOf } from './own-sales.ts';
import { hasMetBetween, workInWords } from './who-reads.ts';
import { factIn, isUnderOwnId, typeOf } from './worked-out-ids.ts';

interface Ahead {
  by: string | null;
  /** Who has sent it as theirs. */
  sentBy?: string | null;
  what: string;
  cents?: number;
  /** What the author says that it was, where that is another sum. */
  saidCents?: number;
  how: string;
}

const WORDS: Record<string, string> = {
  payment_method: 'way of payment',
  payment_ref: 'sale',
  type: 'way of payment',
  tender: 'way of payment',
};

type Said = JsonRecord | undefined;

/** Of a sale or a row of an account, where the first one says another sum. */
function saidCentsOf(authored: AuthoredOperation, first: Said): number | undefined {
  const sent = sentRowOf(authored);
  const [said, saved] = [sent, first].map((row) => firstNumber(row?.total_cents, row?.amount_cents));
  const isOther = said != null && saved != null && Math.round(said) !== saved;
  return isOther ? Math.abs(said) : undefined;
}

const isOtherTotal = ({ total_cents }: JsonRecord, savedCents: number): boolean =>
  Math.abs(Number(total_cents ?? savedCents) - savedCents) > ROUNDING_CENTS;

/** The first of these that differs. A till never rewords them of its own rows. What an earlier build has left out says nothing. */
function otherIn({ cloud }: AuthoredOperation, first: Said, sent: JsonRecord, fields: string[]): string | undefined {
  const of = (row: Said, name: string) => {
    const word = firstText(row?.[name]);
    return name === 'customer_id' ? survivorId(cloud, 'customers', word) : word;
  };
  const other = fields.find((name) => {
    const [saved, said] = [of(first, name), of(sent, name)];
    return saved !== null && said !== null && saved !== said;
  });
  if (other !== 'customer_id') return other && `another ${WORDS[other]}`;
  const names = [first, sent].map((row) => cloud.db.get('customers', of(row, other))?.name ?? 'somebody unknown');
  return `another customer (${names.join(' in place of ')})`;
}

/** Of a visit on which the row is first said to have been made: its cash is expected from that rep, and not in the drawer. */
function visitAhead(
  { cloud, actor }: AuthoredOperation,
  visitId: string | null,
  sent: JsonRecord,
): Pick<Ahead, 'by' | 'how'> | undefined {
  const saidId = firstText(sent.visit_id, asRecord(sent.metadata).visit_id);
  const visit = saidId === visitId ? undefined : cloud.db.get('agent_visits', visitId);
  if (!visit) return undefined;
  return visit.agent_user_id === actor.userId
    ? { by: null, how: 'sent before as made on a visit' }
    : { by: visit.agent_user_id, how: 'sent as made on a visit of their own' };
}

/** Who has never signed in on a device can't know what waits there. */
const mayHaveRead = ({ cloud }: AuthoredOperation, userId: string | null): boolean =>
  userId === null || hasUsed(cloud, cloud.deviceKey, userId);

function hasSameGoods(authored: AuthoredOperation, saleId: string): boolean {
  const { cloud } = authored;
  const [first, sent] = [soldOf(cloud, saleId), quantitiesOf(cloud, linesIn(authored, sentRowOf(authored)))];
  const isSame = (goods: unknown) => Math.abs((first.get(goods) ?? 0) - (sent.get(goods) ?? 0)) < TOLERANCE;
  return sent.size === 0 || [...first.keys(), ...sent.keys()].every(isSame);
}

type Refund = Parameters<typeof refundedCents>[0] & JsonRecord;

/** Of a return or a void: how its money is first said to have gone back, and how its author says so. */
function refundAhead(
  authored: AuthoredOperation,
  { id, total_cents }: Row<'transactions'>,
  what: string,
  [first, sent]: [Refund, Refund],
): Ahead | undefined {
  const isPaid = refundedCents(first, IN_CASH) - refundedCents(sent, IN_CASH) > ROUNDING_CENTS;
  // Store credit is given to the customer of a return.
  const other = otherIn(authored, first, sent, ['customer_id', 'payment_ref']);
  const isOtherSum = isOtherTotal(sent, total_cents);
  if (!isPaid && !other && !isOtherSum && hasSameGoods(authored, id)) return undefined;
  const how = isPaid ? 'as paid out in cash' : `with ${other ?? (isOtherSum ? 'another total' : 'other goods')}`;
  return {
    by: null,
    what: `${what} ${saleNumber(authored.cloud, id)}`,
    cents: Math.abs(total_cents),
    how: `sent before ${how}`,
  };
}

function repsWork<T extends { agent_user_id: string }>(
  { actor, payload }: AuthoredOperation,
  first: T | undefined,
  inWords: (first: T) => string,
): Ahead | undefined {
  const isOthers = first && payload.agent_user_id === actor.userId && first.agent_user_id !== actor.userId;
  return isOthers ? { by: first.agent_user_id, what: inWords(first), how: 'sent as their own' } : undefined;
}

/** An order that was handed on still says who has rung it up, unless its till has yet to hear that. */
function sellerIn({ cashier_id, metadata }: JsonRecord): string | null {
  const { cashier_id: ringer, assignedTo } = asRecord(metadata);
  return firstText(ringer, assignedTo ? null : cashier_id);
}

/** The first to say what an order lacks is believed. */
function packedAhead(authored: AuthoredOperation): Ahead | undefined {
  const { cloud, actor, payload } = authored;
  const sale = cloud.db.get('sales', saleIdOf(authored));
  const first = cloud.db.get('awaited_goods', sale?.id);
  const { shortPick } = asRecord(payload.metadata);
  if (!sale || !shortPick || !first?.sent_by || first.user_id !== actor.userId) return undefined;
  const { short } = planShortSupply(sale, orderedLinesOf(cloud, sale.id), foundIn(cloud, sale.id, shortPick));
  return short.short_supply_goods_cents < sale.short_supply_goods_cents
    ? { ...orderOf(cloud, sale), by: first.sent_by, how: 'sent before as packed short' }
    : undefined;
}

/** Each says what somebody has made of the author's row, if they have. */
const TAKEN: Record<string, (authored: AuthoredOperation, id: string) => Ahead | undefined> = {
  transactions(authored, id) {
    const { cloud, actor } = authored;
    const [first, sale] = [cloud.db.get('transactions', id), cloud.db.get('sales', id)];
    const sent = sentRowOf(authored);
    const seller = sellerIn(sent);
    if (first && isReturn(first)) {
      // Two may have packed one order short.
      const isOwn = first.cashier_id === actor.userId && !isShortRefund(first);
      return isOwn ? refundAhead(authored, first, 'return', [first, sent]) : undefined;
    }
    const backOf = ({ metadata }: JsonRecord) => asRecord(asRecord(metadata).void);
    // Whoever may not void it sends the sale as others have left it.
    if (first && isVoided(first) && isVoided(sent) && backOf(sent).at)
      return refundAhead(authored, first, 'void', [{ metadata: backOf(first) }, { metadata: backOf(sent) }]);
    if (!first || !sale) return undefined;
    const said = orderOf(cloud, sale);
    const isSold = isTakenHome(cloud, id);
    if (seller === actor.userId) {
      // Where it was booked stays, though an order may have been handed on since.
      const onVisit = visitAhead(authored, sale.visit_id, sent);
      if (onVisit) return { ...said, ...onVisit };
      const by = firstText(asRecord(first.metadata).cashier_id) ?? (isSold ? first.cashier_id : actor.userId);
      if (by !== actor.userId) return { ...said, by, how: 'sent as their own sale' };
    }
    if (isSold && isForLater(asRecord(sent.metadata))) return { ...said, by: null, how: 'sent before as taken home' };
    const isChanged = asRecord(first.metadata).bookingChangedAt !== undefined;
    const names = isSold ? ['customer_id', 'payment_method'] : isChanged ? [] : ['customer_id'];
    const other = otherIn(authored, first, sent, names);
    if (other) return { ...said, by: null, how: `sent before with ${other}` };
    const cash = cashAtTill({ ...first, ...sent }) - expectedCash(cloud, first, sent);
    if (cash > ROUNDING_CENTS) return { ...said, by: null, how: 'sent before with less cash' };
    if (!isChanged && isOtherTotal(sent, first.total_cents))
      return { ...said, by: null, how: 'sent before with another total' };
    return isChanged || hasSameGoods(authored, id)
      ? undefined
      : { ...said, by: null, how: 'sent before with other goods' };
  },

  inventory({ cloud, actor, payload }, id) {
    const first = cloud.db.get('inventory_adjustments', id);
    const product = cloud.db.get('products', first?.product_id);
    if (!first?.adjusted_by || OF_SALE.includes(first.reference_type) || !product) return undefined;
    const counted = readStockCount(payload.metadata)?.quantity;
    const what = `${counted === undefined ? 'change' : 'count'} of ${product.name}`;
    if (first.adjusted_by !== actor.userId) {
      const isOfTwo = OF_SALE.includes(firstText(payload.reference_type)) || id === listedStockId(product.id);
      return isOfTwo ? undefined : { by: first.adjusted_by, what, how: 'sent as their own' };
    }
    const place = cloud.db.get('inventory_locations', first.location_id ?? floorId(actor.store.id));
    const found = place && counted !== undefined ? stockBefore(cloud, place, product.id, first.created_at, '') : 0;
    const isOther =
      counted === undefined
        ? withoutDust(first.quantity_change - (firstNumber(payload.quantity_change) ?? first.quantity_change)) !== 0
        : withoutDust(found - counted) !== 0;
    return isOther ? { by: null, what, how: 'sent before with another figure' } : undefined;
  },

  credit_transactions(authored, id) {
    const { cloud, actor, payload } = authored;
    const first = cloud.db.get('credit_transactions', id);
    if (!first) return undefined;
    const said = {
      what: `${first.type} #${id.slice(0, 8)}`,
      cents: Math.abs(first.amount_cents),
      by: first.recorded_by,
    };
    const isOwn = first.recorded_by === actor.userId;
    const by = isOwn ? null : first.recorded_by;
    const firstDevice = uploadsOf(cloud, 'credit_transactions', id)[0]?.device_key;
    const isElsewhere = firstDevice != null && firstDevice !== cloud.deviceKey;
    // Two may have been paid for one order, each in another way, or one person at two tills.
    const isTwice = (!isOwn || isElsewhere) && !isSameMoment(authored, payload.created_at, first.created_at);
    // Each may have had a part of it, or all. What isn't saved of that is told by itself.
    const isAnother =
      isTwice && (saidCentsOf(authored, first) !== undefined || !mayHaveRead(authored, first.recorded_by));
    const onVisit = isAnother ? undefined : visitAhead(authored, first.visit_id, payload);
    if (onVisit) return { ...said, ...onVisit };
    const names = isTwice ? ['customer_id'] : ['customer_id', 'type', 'tender'];
    const other = otherIn(authored, first, payload, names);
    const from = `from ${cloud.db.get('customers', first.customer_id)?.name ?? 'somebody unknown'}`;
    if (other) return { ...said, by, how: `${from}, sent before with ${other}` };
    const isOtherSum =
      isOwn && !isTwice && PAYMENT_ENTRIES.includes(first.type) && saidCentsOf(authored, first) !== undefined;
    const isLess = Number(payload.amount_cents) < first.amount_cents;
    return isOtherSum ? { ...said, by, how: `${from}, sent before with ${isLess ? 'less' : 'more'} money` } : undefined;
  },

  agent_visits(authored, id) {
    const { cloud } = authored;
    return repsWork(authored, cloud.db.get('agent_visits', id), (visit) => visitText(cloud, visit));
  },

  agent_duty_sessions: (authored, id) =>
    repsWork(authored, authored.cloud.db.get('agent_duty_sessions', id), () => 'working day'),

  customers({ cloud, actor, payload }, id) {
    const standing = survivorId(cloud, 'customers', id);
    const first = cloud.db.get('customers', standing);
    const [name, phone] = [firstText(payload.name), firstText(payload.phone)];
    if (!first || !name) return undefined;
    const edited = standing === id ? fieldChanges(cloud, 'customers', id) : {};
    const isSamePhone = edited.phone || phone === first.phone || customerPhonesMatch(phone, first.phone);
    // Who is known by another name is found by the number.
    const isTwin = standing !== id && phone !== null && isSamePhone;
    const isSameName = isTwin || edited.name || isStillCalled(name, first.name) || isStillCalled(first.name, name);
    const isRecruit = standing === id && payload.created_by === actor.userId;
    if (isRecruit && first.created_by && first.created_by !== actor.userId)
      return { by: first.created_by, what: `customer ${first.name}`, how: 'sent as their own' };
    const how = `sent before as ${withPhone(first.name, first.phone)}`;
    return isSamePhone && isSameName
      ? undefined
      : { by: first.created_by, what: `customer ${withPhone(name, phone)}`, how };
  },
};

/** What is taken home leaves one place, and its seller knows which. */
function isSoldElsewhere({ cloud, actor, payload }: AuthoredOperation, id: string): boolean {
  const floor = floorId(actor.store.id);
  const first = cloud.db.get('inventory_adjustments', id);
  const isElsewhere = first !== undefined && (first.location_id ?? floor) !== (firstText(payload.location_id) ?? floor);
  return isElsewhere && isTakenHome(cloud, firstText(payload.reference_id));
}

/** Two people may each have said this of one record: its id follows from what it is for, or a colleague had sold it. */
const SAID_BY_TWO: Partial<Record<string, (authored: AuthoredOperation, id: string) => boolean>> = {
  transactions(authored) {
    const sent = sentRowOf(authored);
    return isShortRefund(sent) || sellerIn(sent) !== authored.actor.userId;
  },
  credit_transactions(authored, id) {
    const fact = factIn(authored, id);
    return fact !== null && isUnderOwnId(authored.cloud, fact);
  },
  inventory: (authored, id) =>
    id === listedStockId(firstText(authored.payload.product_id) ?? '') ||
    (OF_SALE.includes(firstText(authored.payload.reference_type)) && !isSoldElsewhere(authored, id)),
  products: () => true,
  product_uom_stacks: () => true,
  product_price_tiers: () => true,
};

/**
 * Whether its device has said the same differently since then: it takes an edit into what it believes unsent, and Review adds
 * what was decided. What a cloud that was set back gets again comes in any order.
 */
function isLaterWord(authored: AuthoredOperation, first: Row<'saved_answers'>): boolean {
  const { cloud, clockAheadMs } = authored;
  const editedMs = (parseTimeMs(sentRowOf(authored).updated_at) ?? -Infinity) - clockAheadMs;
  const takenMs = parseTimeMs(asRecord(first.answer).server_timestamp) ?? 0;
  return editedMs > takenMs || cameBackMerged(authored) || mayLackRecords(cloud);
}

const sentBefore = (authored: AuthoredOperation, by: string | null, how: string): Ahead => ({
  by,
  what: workInWords(authored) ?? 'work',
  how: `sent before ${how}`,
});

/** By what stands beside the row of how wrong its device's clock was. A slow line lets it seem off by some minutes. */
export function isAtSameTime(authored: AuthoredOperation, first: Row<'saved_answers'>): boolean {
  const { cloud, actor, entityType, clockAheadMs } = authored;
  const { row_id, clock_ahead_ms, clock_measured, sent_by } = first;
  // The clock may have been put right before whoever had sent it tries again. What they said first stands.
  const isOwnTry = sent_by !== null && [actor.userId, cloud.userId].includes(sent_by);
  if (isOwnTry && !clock_measured && !isClockMeasured(authored)) return true;
  const apartMs = clockAheadMs - (clock_ahead_ms ?? clockAheadMs);
  const moved = entityType === 'inventory' ? cloud.db.get('inventory_adjustments', row_id) : undefined;
  const isNear = Math.abs(apartMs) <= LONGEST_DELAY_MS;
  return isNear && !(moved && hasMetBetween(cloud, moved, Date.parse(moved.created_at) - apartMs));
}

/** Beside the row stands how wrong its device's clock was. */
export const datedAhead = (authored: AuthoredOperation, by: string | null): Ahead =>
  sentBefore(authored, by, 'as done at another time');

/** With a proof for that alone, which a colleague's session may have brought. */
const isOwnWord = ({ actor }: AuthoredOperation, { record_id, is_proven }: Row<'saved_answers'>): boolean =>
  is_proven === 1 && record_id?.startsWith(`${actor.userId}:`) === true;

/** Many may edit one record, so only the upload's own id shows that it was sent before. */
function editAhead(authored: AuthoredOperation, hash: string): Ahead | undefined {
  const { cloud, actor } = authored;
  const first = cloud.db.get('saved_answers', answerId(authored));
  const by = first?.sent_by;
  if (!by || by === actor.userId || first.request_hash === hash) return undefined;
  if (isOwnWord(authored, first) || isLaterWord(authored, first)) return undefined;
  return sentBefore(authored, by, 'in other words');
}

/**
 * No till changes a sale or a payment of its own once it has sent it. What else stands on an account may come under two words, and what
 * somebody has moved or counted is asked about by itself.
 */
const isKeptAsSent = (authored: AuthoredOperation): boolean =>
  authored.entityType === 'transactions' ||
  (authored.entityType === 'credit_transactions' && PAYMENT_ENTRIES.includes(typeOf(authored)));

/**
 * Call before a row is saved that may have come before, or where its author may not change what stands there. `isOwnTry`: its author
 * has sent it before under the same upload.
 */
export function findSentAhead(
  authored: AuthoredOperation,
  { hash = requestHash(authored), isOwnTry = false } = {},
): Ahead | undefined {
  const { cloud, actor, entityType, kind } = authored;
  const [id, isVoid] = [recordIdIn(authored), isVoided(sentRowOf(authored))];
  if (!id || (isOwnTry && !isKeptAsSent(authored))) return undefined;
  if (['sales', 'orders'].includes(entityType)) return packedAhead(authored) ?? editAhead(authored, hash);
  if (kind !== 'create' && entityType !== 'inventory' && !isVoid) return editAhead(authored, hash);
  const table = entityType === 'inventory' ? 'inventory_adjustments' : entityType;
  const standingId = entityType === 'customers' ? survivorId(cloud, 'customers', id) : id;
  const standing = isTableName(table) ? cloud.db.get(table, standingId) : undefined;
  if (!standing && !wasRemovedUnseen(authored, id)) return undefined;
  const found = TAKEN[entityType]?.(authored, id);
  const ahead = found && { ...found, saidCents: saidCentsOf(authored, standing) };
  const uploads = uploadsOf(cloud, entityType, id);
  if (ahead?.by && !isOwnTry) return { ...ahead, sentBy: uploads[0]?.sent_by ?? ahead.by };
  const isTheirs = ({ record_id }: Row<'saved_answers'>) => record_id?.startsWith(`${actor.userId}:`) === true;
  // Two may void one sale, each by themselves, and somebody else may have made it.
  const first = isVoid ? uploads.findLast(isTheirs) : uploads[0];
  const by = first?.sent_by ?? (isVoid ? undefined : null);
  if (by === undefined || (isOwnTry && by !== actor.userId)) return undefined;
  const isSame = first?.request_hash === hash;
  const isTheirWord = isSame || (first !== undefined && by !== actor.userId && isOwnWord(authored, first));
  // What stands beside a proven row may still be another's word, and so may its time.
  const isOneRow = isSame || (isTheirWord && first?.words === wordsOf(authored));
  // Two may each have done the same, as when both take goods back.
  if (first && isOneRow && !isVoid && mayHaveRead(authored, by) && !isAtSameTime(authored, first))
    return datedAhead(authored, by);
  if (by === actor.userId) {
    // One person may void a sale at two tills.
    const isAsSent = isVoid || !first || isSame || isLaterWord(authored, first);
    return ahead && !isAsSent && isKeptAsSent(authored) ? { ...ahead, by } : undefined;
  }
  if (ahead) return { ...ahead, by };
  // A void in their name is read by themselves, and may have overtaken its sale.
  if (!first || isVoid || isVoided({ ...standing })) return undefined;
  if (isTheirWord || isLaterWord(authored, first)) return undefined;
  if (!isTheirs(first) && SAID_BY_TWO[entityType]?.(authored, id)) return undefined;
  return { ...sentBefore(authored, by, 'in other words'), saidCents: saidCentsOf(authored, standing) };
}

function secondIn(authored: AuthoredOperation, firstId: string | null): string {
  const name = displayName(authored.cloud, authored.actor.userId);
  return mayHaveRead(authored, firstId) ? name : `${name} from a device on which the first has never worked`;
}

export function tellOfSentAhead(
  authored: AuthoredOperation,
  { by, sentBy = by, what, cents, saidCents, how }: Ahead,
): void {
  const { cloud, actor } = authored;
  const store_id = actor.store.id;
  const inWords = (sum: number) => formatCurrency(sum, actor.store.currency_code);
  const amount = cents === undefined ? '' : `, ${inWords(cents)}`;
  const saved = `${what}${amount}${saidCents === undefined ? '' : ` in place of ${inWords(saidCents)}`}, ${how}`;
  if (by === actor.userId) {
    tellOfMadeUp(cloud, { store_id, by, line: saved });
    return;
  }
  const first = displayName(cloud, by) + senderText(cloud, by, sentBy);
  const line = `${saved} by ${first}, and otherwise by ${secondIn(authored, sentBy)}`;
  tellOfTwo(cloud, { store_id, by: actor.userId, line });
}
