import { addCalendarDay, firstOfMonth, formatBusinessMonth } from '#lib/calendar/index.ts';
import type { Cloud } from '../core/cloud.ts';
import type { Row } from '../core/tables.ts';
import { tellOf } from '../messages/send.ts';

/** Call once a month has begun, with the last day of the one before. Goals are set for each month, and end with it. */
export function tellOfMissingGoals(cloud: Cloud, { id: store_id }: Row<'stores'>, lastDay: string): void {
  const hasGoals = (day: string) =>
    cloud.db.where('agent_targets', { store_id, month_start: firstOfMonth(day), deleted_at: null }).length > 0;
  const today = addCalendarDay(lastDay, 1);
  const rep = cloud.db.find('store_members', { store_id, role: 'agent', status: 'active', deleted_at: null });
  if (!rep || !hasGoals(lastDay) || hasGoals(today)) return;
  tellOf(cloud, {
    store_id,
    by: null,
    type: 'missing_goals',
    subject: 'Sales Reps have no goals this month',
    body: 'Goals are set for each month. Until somebody sets them, Sales Reps see no targets.',
    line: formatBusinessMonth(today.slice(0, 7)),
  });
}
