// Who reads of work that is not saved: it was refused, or waits on a till until whoever has done it is back there.

import { DAY_MS } from '#lib/time.ts';
import { PAYMENT_ENTRIES } from '#lib/trade/money/payment-methods.ts';
import { firstNumber, firstText, parseJson, statusWord } from '#lib/values.ts';
import type { Cloud } from '../../core/cloud.ts';
import { timeHere, withTimesHere } from '../../core/device-clock.ts';
import { remove, save, survivorId } from '../../core/rows.ts';
import type { Row } from '../../core/tables.ts';
import { findDevice } from '../../devices/admission.ts';
import { deviceText } from '../../devices/devices.ts';
import { membershipOf } from '../../members/access.ts';
import { displayName, leadersOf } from '../../members/members.ts';
import { type Gathered, gather } from '../../messages/gathered.ts';
import { tellOf } from '../../messages/send.ts';
import { isReturn, isVoided } from '../../sales/returns.ts';
import { type AuthoredOperation, findAnswer, recordIdIn, requestHash, sentIdOf, sentRowOf } from './operation.ts';
import { type Standing, standsHere, termsOf, tradeOf, workOf } from './who-reads.ts';
import { isOtherMoney } from './worked-out-ids.ts';

/**
 * Call with what its author may not do. Somebody who has lost a right may not have heard of it, and whoever could send it for
 * them may never look at their device. A refused return is undone there.
 */
export function tellOfRefusedWork(authored: AuthoredOperation): void {
  const { cloud, actor, worker, retryCount } = authored;
  // It waits there for whoever has done it.
  if (worker.userId !== actor.userId) return;
  const work = isReturn(sentRowOf(authored)) ? null : workOf(authored);
  if (!work || retryCount > 0 || !cloud.db.find('past_rights', { member_id: actor.member.id })) return;
  const name = displayName(cloud, actor.userId);
  tellOf(cloud, {
    store_id: actor.store.id,
    by: actor.userId,
    type: 'refused_work',
    subject: `Not counted: changes by ${name}`,
    body: `${name} has other rights at this outlet now, and this was done after that, on a device that may not have heard of it. It does not count. Whoever is allowed to do this can sign in on that device and send it, or undo it there: it waits under Review.`,
    ...work,
  });
}

/** Most sign in again the next morning. */
const WAITS_UNTOLD_MS = DAY_MS;

/** Another outlet's rows may have the same ids, and a colleague may say something else under this one. */
const waitingId = (authored: AuthoredOperation): string =>
  JSON.stringify([
    ...[authored.actor.store.id, authored.worker.userId],
    ...[requestHash(authored), recordIdIn(authored), authored.id],
  ]);

function readWaitingId(record_id: string): { hash?: string; rowId?: string; id?: string } {
  const [, , hash, rowId, id] = [parseJson(record_id)].flat().map(String);
  return { hash, rowId, id };
}

const toldOfWaiting = (waitingId: string) => ({ id: `waits:${waitingId}` });

/** Call with what waits on a shared till until whoever has made it signs in there with a network. They may never do. */
export function noteWaiting(authored: AuthoredOperation): void {
  const { cloud, actor, worker, payload, madeAt, clockAheadMs } = authored;
  const record_id = waitingId(authored);
  if (cloud.db.get('told_of_orders', toldOfWaiting(record_id).id)) return;
  const work = workOf(authored);
  const news = { kind: 'waits_on_till', record_id, store_id: actor.store.id, user_id: worker.userId };
  // Of a sheet with hundreds of lines most were left at the record: all of them are told in one.
  const isLeftLine = !work && statusWord(payload.reference_type) === 'count';
  const at = work?.at ?? timeHere(cloud, madeAt, clockAheadMs);
  if (work || isLeftLine)
    gather(cloud, { ...news, about: cloud.deviceKey, at, words: work?.line ?? null }, WAITS_UNTOLD_MS);
}

/**
 * Call with what is refused for good: whoever has made it is back there, and sees why. They may have sent it again from Review,
 * which words it otherwise. Anybody may only have used its id for something else.
 */
export function noteNoLongerWaiting(authored: AuthoredOperation, user_id: string): void {
  const { cloud, actor } = authored;
  const theirs = { kind: 'waits_on_till', store_id: actor.store.id, user_id, about: cloud.deviceKey ?? '' };
  const refused = readWaitingId(waitingId(authored));
  for (const { record_id } of cloud.db.where('gathered_news', theirs)) {
    const { id, rowId } = readWaitingId(record_id);
    if (id === refused.id && rowId === refused.rowId) remove(cloud, 'gathered_news', { ...theirs, record_id });
  }
}

export function tellOfWaiting(cloud: Cloud, { store, by, about, news }: Gathered): void {
  const [name, device] = [displayName(cloud, by), findDevice(cloud, store.id, about)];
  const author = membershipOf(cloud, store.id, by);
  const readers = new Map([...leadersOf(cloud, store.id), ...(author ? [author] : [])].map((each) => [each.id, each]));
  const waiting = news.filter(({ record_id }) => {
    const { hash, rowId, id = '' } = readWaitingId(record_id);
    // Anybody could have sent something else under its id, also as its author's. Only that one rewords it.
    const isIt = (saved: Row<'saved_answers'>) =>
      saved.request_hash === hash || (saved.sent_by === by && saved.record_id?.endsWith(`:${rowId}`) === true);
    return !findAnswer(cloud, id, isIt);
  });
  for (const { record_id } of waiting) save(cloud, 'told_of_orders', toldOfWaiting(record_id));
  const [typed, left] = [waiting.filter(({ words }) => words), waiting.filter(({ words }) => !words)];
  const sheet = left
    .slice(0, 1)
    .map(({ at }) => ({ at, words: `count of the stock, lines left as on record: ${left.length}` }));
  for (const { at, words } of [...typed, ...sheet]) {
    const deed = {
      store_id: store.id,
      by,
      type: 'refused_work',
      subject: `Not saved yet: work of ${name}`,
      body: `${name} did this without a network on a device that others use too. It waits there, and counts nowhere, until ${name} signs in on that device with a network.`,
      at,
      line: `${words}, on ${(device && deviceText(device)) ?? 'a device without a name'}`,
      isOfMany: true,
    };
    tellOf(cloud, deed, [...readers.values()]);
  }
}

/** A return stands among the sales, whose ids it may not have. */
const KEPT_OUT: Record<string, (cloud: Cloud, id: string) => Standing | undefined> = {
  transactions: ({ db }, id) => db.get('transactions', id),
  returns: ({ db }, id) => db.find('sale_returns', { id }),
  credit_transactions: ({ db }, id) => db.get('credit_transactions', id),
  customers: ({ db }, id) => db.get('customers', id),
  agent_visits: ({ db }, id) => db.get('agent_visits', id),
  agent_duty_sessions: ({ db }, id) => db.get('agent_duty_sessions', id),
  products: ({ db }, id) => db.get('products', id),
};

const TRADE = ['transactions', 'credit_transactions'];

interface KeptOut {
  words: string;
  at: string;
  amount: number | null;
  /** Of a payment. */
  paidMs?: number;
  payerId?: string | null;
}

/** Anybody can send more under an id that is refused, also in a colleague's name, and each is news of its own. */
function gatherKeptOut(
  { cloud, actor, worker }: AuthoredOperation,
  kind: string,
  id: string,
  { words, at, amount, paidMs, payerId }: KeptOut,
): void {
  const [user_id, sentBy] = [worker.userId, cloud.userId];
  const record_id = [actor.store.id, kind, user_id, sentBy, amount, paidMs, id].join(':');
  gather(cloud, { kind: 'kept_out', record_id, store_id: actor.store.id, user_id, about: payerId ?? null, at, words });
}

function noteOtherPayment(authored: AuthoredOperation, id: string): void {
  const { cloud, payload } = authored;
  const first = authored.entityType === 'credit_transactions' && cloud.db.get('credit_transactions', id);
  const trade = first && isOtherMoney(authored, first) && tradeOf(authored, payload);
  if (!trade) return;
  const at = firstText(withTimesHere(authored, payload, ['created_at']).created_at) ?? cloud.nowIso();
  const [amount, payerId] = [firstNumber(payload.amount_cents), firstText(payload.customer_id)];
  const words = `${trade}${termsOf(authored, payload)}`;
  gatherKeptOut(authored, statusWord(payload.type), id, { words, at, amount, paidMs: Date.parse(at), payerId });
}

interface OwnPayment {
  by: string;
  payerId: string;
  type: string;
  amount: number;
  paidMs: number;
}

/**
 * Somebody has said under Review that it was paid as well: it stands on its customer's account by itself. Its till had asked for news in
 * between, so it may be dated later.
 */
function isBookedSince(cloud: Cloud, { by, payerId, type, amount, paidMs }: OwnPayment): boolean {
  const customer_id = survivorId(cloud, 'customers', payerId);
  const apart = { customer_id, transaction_id: null, cause: 'added_to_credit', type, amount_cents: amount };
  const booked = customer_id ? cloud.db.where('credit_transactions', { ...apart, deleted_at: null }) : [];
  return booked.some(({ recorded_by, created_at }) => {
    const laterMs = Date.parse(created_at) - paidMs;
    return laterMs === 0 || (laterMs > 0 && recorded_by === by);
  });
}

/**
 * Call with what was refused for good. What was sold, paid or taken back has changed hands all the same, and no drawer knows of
 * it: anybody who can read what waits on a till could have sent something else under its id. What its sender may not do waits
 * for its author.
 */
export function noteKeptOut(authored: AuthoredOperation, isDenied: boolean): void {
  const { cloud, actor, entityType } = authored;
  const sent = sentRowOf(authored);
  const [id, isBack] = [sentIdOf(authored, sent), isReturn(sent)];
  const kind = isBack ? 'returns' : entityType;
  const standing = id ? KEPT_OUT[kind]?.(cloud, id) : undefined;
  if (id && !isDenied) noteOtherPayment(authored, id);
  if (!id || !KEPT_OUT[kind] || isVoided(sent) || standsHere(standing, actor.store)) return;
  const hasOther = standing || (isBack && cloud.db.get('sales', id) !== undefined);
  const isTrade = !isDenied && !isBack && TRADE.includes(entityType) && tradeOf(authored) !== null;
  const work = hasOther || isTrade ? workOf(authored) : null;
  if (!work) return;
  gatherKeptOut(authored, kind, id, { words: work.line, at: work.at, amount: firstNumber(sent.total_cents) });
}

/** Some of it may have been sent again since. */
export function tellOfKeptOut(cloud: Cloud, { store, by, about: payerId, news }: Gathered): void {
  for (const { record_id, at, words } of news) {
    const [, kind = '', , , amount, paidMs, ...ids] = record_id.split(':');
    const id = ids.join(':');
    if (standsHere(KEPT_OUT[kind]?.(cloud, id), store)) continue;
    const payment = { by, payerId, type: kind, amount: Number(amount), paidMs: Number(paidMs) };
    if (PAYMENT_ENTRIES.includes(kind) && isBookedSince(cloud, payment)) continue;
    const name = displayName(cloud, by);
    const deed = {
      store_id: store.id,
      by,
      type: 'kept_out',
      subject: `Not saved: work of ${name}`,
      body: `These could not be saved, and are in no report. Cash of such sales and payments comes on top of "Cash to count", that of returns comes off it, and what was sold on account is still owed. Ask ${name} about them.`,
      at,
      line: words ?? '',
    };
    tellOf(cloud, deed, leadersOf(cloud, store.id));
  }
}
