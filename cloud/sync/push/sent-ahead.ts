// Whoever works on a shared till or phone can read what waits there, and send it first in other words. The first word stands, so
// where its author says otherwise, those who run the outlet read of it.

import { customerPhonesMatch } from '#lib/trade/people/phone-keys.ts';
import { asRecord, firstText } from '#lib/values.ts';
import { fieldChanges } from '../../core/field-changes.ts';
import { visitText } from '../../field/visits.ts';
import { leadersOf } from '../../members/members.ts';
import { orderText, tellAsTaken } from '../../messages/taken-orders.ts';
import { isTakenHome } from '../../sales/transactions.ts';
import { type AuthoredOperation, rowIdOf, sentRowOf } from './operation.ts';

interface Ahead {
  by: string | null;
  what: string;
  cents?: number;
  how: string;
}

/** Each says what somebody has made of the author's row, if they have. */
const TAKEN: Record<string, (authored: AuthoredOperation, id: string) => Ahead | undefined> = {
  transactions(authored, id) {
    const { cloud, actor } = authored;
    const [first, sale] = [cloud.db.get('transactions', id), cloud.db.get('sales', id)];
    const sent = sentRowOf(authored);
    if (!first || !sale || sent.cashier_id !== actor.userId) return undefined;
    const said = { what: orderText(sale), cents: sale.total_cents };
    // Where it was booked stays, though an order may have been handed on since.
    const visit = sent.visit_id ? undefined : cloud.db.get('agent_visits', sale.visit_id);
    if (visit && visit.agent_user_id !== actor.userId)
      return { ...said, by: visit.agent_user_id, how: 'sent as made on a visit of their own' };
    const by =
      firstText(asRecord(first.metadata).cashier_id) ?? (isTakenHome(cloud, id) ? first.cashier_id : actor.userId);
    return by === actor.userId ? undefined : { ...said, by, how: 'sent as their own sale' };
  },

  agent_visits({ cloud, actor, payload }, id) {
    const first = cloud.db.get('agent_visits', id);
    const isOthers = first && payload.agent_user_id === actor.userId && first.agent_user_id !== actor.userId;
    return isOthers ? { by: first.agent_user_id, what: visitText(cloud, first), how: 'sent as their own' } : undefined;
  },

  customers({ cloud, payload }, id) {
    const first = cloud.db.get('customers', id);
    const phone = firstText(payload.phone);
    const isSame =
      !first || !phone || customerPhonesMatch(phone, first.phone) || fieldChanges(cloud, 'customers', id).phone;
    return isSame
      ? undefined
      : { by: first.created_by, what: `customer ${first.name} (${phone})`, how: `sent with the number ${first.phone}` };
  },
};

/** Call before a row is saved that may have come before. */
export function findSentAhead(authored: AuthoredOperation): Ahead | undefined {
  const { entityType, kind } = authored;
  return kind === 'create'
    ? TAKEN[entityType]?.(authored, rowIdOf({ ...authored, payload: sentRowOf(authored) }))
    : undefined;
}

export const tellOfSentAhead = ({ cloud, actor }: AuthoredOperation, { by, ...ahead }: Ahead): void =>
  tellAsTaken(cloud, actor.store, by, { ...ahead, of: actor.userId }, leadersOf(cloud, actor.store.id));
