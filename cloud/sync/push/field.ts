import { formatCurrency } from '#lib/money.ts';
import { VISIT_HAS_WORK_SQL } from '#lib/trade/field/work-sql.ts';
import { firstNumber, firstText, isFlagOn } from '#lib/values.ts';
import { withTimesHere } from '../../core/device-clock.ts';
import { pick } from '../../core/input.ts';
import { remove, save, survivorId } from '../../core/rows.ts';
import type { Row } from '../../core/tables.ts';
import { linkToVisit } from '../../field/awaited-visits.ts';
import {
  END_FIELDS,
  endVisitWithItsDay,
  FORCE_END_RIGHTS,
  keepOneActiveVisit,
  lackedBy,
  saveVisit,
  visitText,
  wentWithDay,
} from '../../field/visits.ts';
import { can } from '../../members/access.ts';
import { tellOfEarlierPay } from '../../messages/earlier-pay.ts';
import { tellOfEarlierWork } from '../../messages/earlier-work.ts';
import { saleNumber } from '../../messages/sale-number.ts';
import { tellOfOthersCustomer, tellOfTakenDelivery } from '../../messages/taken-orders.ts';
import { noteUnseenRemoval, tellOfUnseenRemoval, wasRemovedUnseen } from './late-edits.ts';
import {
  type AuthoredOperation,
  type EntityHandler,
  isRemoval,
  type NeededRight,
  ownRow,
  rowIdOf,
} from './operation.ts';

type FieldTable = 'agent_visits' | 'agent_duty_sessions' | 'agent_visit_activities';

/** Whose work it is. What was done on a visit is its rep's. */
function ownerOf({ cloud, actor, payload }: AuthoredOperation, known: { agent_user_id: string } | undefined) {
  const visit = cloud.db.get('agent_visits', firstText(payload.visit_id));
  return {
    agent_user_id: (known ?? visit)?.agent_user_id ?? firstText(payload.agent_user_id) ?? actor.userId,
    store_id: actor.store.id,
    merchant_id: actor.store.merchant_id,
  };
}

const isDeletion = (authored: AuthoredOperation): boolean => isRemoval(authored) || isFlagOn(authored.payload.deleted);

/** Another's work may also be ended by those who only watch over it. */
const rightToWork =
  (table: FieldTable, what: string, endedStatus?: string) =>
  (authored: AuthoredOperation): NeededRight | null => {
    const known = ownRow(authored, table, rowIdOf(authored));
    const { actor, worker } = authored;
    const ownerId = ownerOf(authored, known).agent_user_id;
    // Whoever could change it for them only sends it.
    const isOwn = ownerId === actor.userId || (ownerId === worker.userId && can(actor, 'agents:manage'));
    if (isOwn) return known || isDeletion(authored) ? null : [`record ${what}`, 'visits:create'];
    const isEnd = known && endedStatus && authored.payload.status === endedStatus && !isDeletion(authored);
    return [`change other people's ${what}`, ...(isEnd ? FORCE_END_RIGHTS : (['agents:manage'] as const))];
  };

/** Sales Reps are paid by the days and months on which they worked. */
const TIMES = ['started_at', 'ended_at', 'checkin_at', 'checkout_at', 'created_at'];

const inTime = (authored: AuthoredOperation): AuthoredOperation => ({
  ...authored,
  payload: withTimesHere(authored, authored.payload, TIMES),
});

/** Reps are paid by how many days and visits began in a month, so the first word on that stays. */
const DAY_BEGAN = ['checkin_at', 'checkin_latitude', 'checkin_longitude', 'created_at', 'deleted_at'] as const;
const VISIT_BEGAN = ['started_at', 'created_at'] as const;

/** Always a change, even where the cloud keeps its own word: the sender must hear that it did. */
const answerTo = ({ payload }: AuthoredOperation) => ({ above: firstNumber(payload.version), touch: true });

/**
 * The device may not have heard of all work: a MoMo payment is booked here, and so is another device's sale. And a visit that
 * was ended with a reason was not begun by mistake: reps are paid by how many came to something.
 */
function discardVisit(authored: AuthoredOperation, id: string, known: Row<'agent_visits'> | undefined): void {
  const { cloud, worker } = authored;
  if (!known) noteUnseenRemoval(authored, id);
  else if ((known.unproductive_reason && !wentWithDay(known)) || cloud.db.first(VISIT_HAS_WORK_SQL, id)) {
    const end = known.status === 'active' && { status: 'ended', ended_at: cloud.nowIso() };
    save(cloud, 'agent_visits', { ...end, id }, answerTo(authored));
  } else {
    remove(cloud, 'agent_visits', { id });
    const inWords = () => `removal of a ${visitText(cloud, known)}`;
    tellOfEarlierPay(cloud, worker, { paidBy: 'visit', id, time: known.started_at, inWords, takesOff: true });
  }
}

/** Links what had come before its visit. Until now the drawer of its day was expected to hold the payments. */
function linkEarlierWork({ cloud, actor, worker }: AuthoredOperation, visit: Row<'agent_visits'>): void {
  const { sales, payments } = linkToVisit(cloud, visit);
  for (const payment of payments) tellOfOthersCustomer(cloud, payment);
  for (const { amount_cents, created_at: time } of payments) {
    const amount = formatCurrency(Math.abs(amount_cents), actor.store.currency_code);
    const inWords = () => `payment of ${amount}, taken on a ${visitText(cloud, visit)}`;
    tellOfEarlierWork(cloud, worker, { time, inWords });
  }
  for (const { id, created_at: time, payment_ref } of sales) {
    const inWords = () => `order ${saleNumber(cloud, id, payment_ref)}`;
    tellOfEarlierPay(cloud, worker, { paidBy: 'order', id, time, inWords, madeBy: visit.agent_user_id });
  }
}

export const agent_visits: EntityHandler = {
  right: rightToWork('agent_visits', 'visits', 'ended'),
  apply(sent) {
    const authored = inTime(sent);
    const { cloud, actor, worker, payload } = authored;
    const id = rowIdOf(authored);
    const known = ownRow(authored, 'agent_visits', id);
    const owner = ownerOf(authored, known);
    if (isDeletion(authored)) {
      discardVisit(authored, id, known);
      return undefined;
    }
    if (known?.deleted_at) {
      // Visits go ahead of what was done there, which may bring this one back.
      if (payload.status === 'ended')
        saveVisit(cloud, actor.store, known, { ...pick(lackedBy(known, payload), END_FIELDS), id });
      return undefined;
    }
    const customer_id = survivorId(cloud, 'customers', firstText(payload.customer_id));
    if (wasRemovedUnseen(authored, id)) {
      if (authored.kind === 'create')
        tellOfUnseenRemoval(cloud, 'agent_visits', { ...payload, ...owner, id, customer_id });
      return undefined;
    }
    const began = known && pick(known, VISIT_BEGAN);
    const fields =
      known && known.status !== 'active' ? lackedBy(known, payload) : { ...payload, customer_id, ...began };
    const visit = saveVisit(cloud, actor.store, known, { ...fields, ...owner, id }, answerTo(authored));
    // It bears the cloud's times then.
    const isPutRight = !known && payload.started_at !== sent.payload.started_at;
    if (isPutRight)
      save(cloud, 'clock_errors', { id: `agent_visits:${id}`, ahead_ms: 0, put_right_ms: sent.clockAheadMs });
    const inWords = () => visitText(cloud, visit);
    if (!known)
      tellOfEarlierPay(cloud, worker, {
        paidBy: 'visit',
        id,
        time: visit.started_at,
        inWords,
        madeBy: visit.agent_user_id,
      });
    linkEarlierWork(authored, visit);
    const delivered = known ? [] : cloud.db.where('sales', { fulfillment_visit_id: id });
    for (const sale of delivered) tellOfTakenDelivery(cloud, worker, sale);
    keepOneActiveVisit(cloud, owner.store_id, owner.agent_user_id);
    endVisitWithItsDay(cloud, owner.store_id, owner.agent_user_id);
  },
};

export const agent_duty_sessions: EntityHandler = {
  right: rightToWork('agent_duty_sessions', 'working days', 'checked_out'),
  apply(sent) {
    const authored = inTime(sent);
    const { cloud, payload } = authored;
    const id = rowIdOf(authored);
    const known = ownRow(authored, 'agent_duty_sessions', id);
    const owner = ownerOf(authored, known);
    const usesUndo = isFlagOn(payload.undo_used);
    // The first end of a day stays, unless the rep takes their own end back, which they may once.
    const isUndo =
      payload.status === 'open' && usesUndo && !known?.undo_used && known?.checkout_kind !== 'manager_force';
    const day =
      known?.status === 'checked_out' && !isUndo
        ? { undo_used: known.undo_used || (usesUndo && payload.checkout_at === known.checkout_at) }
        : { ...payload, ...owner, ...(known && pick(known, DAY_BEGAN)), undo_used: known?.undo_used || usesUndo };
    const { checkin_at: time } = save(cloud, 'agent_duty_sessions', { ...day, id }, answerTo(authored));
    const inWords = () => 'start of a working day';
    if (!known)
      tellOfEarlierPay(cloud, authored.worker, {
        paidBy: 'working day',
        id,
        time,
        inWords,
        madeBy: owner.agent_user_id,
      });
    if (known?.status !== 'checked_out')
      endVisitWithItsDay(cloud, owner.store_id, owner.agent_user_id, { isNewsOfDay: true });
  },
};

export const agent_visit_activities: EntityHandler = {
  right: rightToWork('agent_visit_activities', 'visits'),
  apply(authored) {
    const id = rowIdOf(authored);
    const known = ownRow(authored, 'agent_visit_activities', id);
    const stays = known && pick(known, ['visit_id', 'activity_type', 'created_at', 'deleted_at']);
    const { payload } = inTime(authored);
    save(authored.cloud, 'agent_visit_activities', { ...payload, ...ownerOf(authored, known), ...stays, id });
  },
};
