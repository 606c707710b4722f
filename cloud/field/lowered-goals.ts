import { businessDateInTimezone, formatBusinessMonth } from '#lib/calendar/index.ts';
import { fieldWord } from '#lib/trade/field-words.ts';
import { firstNumber, type JsonRecord } from '#lib/values.ts';
import { enteredColumns } from '../core/tables.ts';
import type { WorkCall } from '../members/entries.ts';
import { displayName, leadersOf } from '../members/members.ts';
import { valueText } from '../messages/overruled.ts';
import { tellOf } from '../messages/send.ts';

export const GOALS = enteredColumns('agent_targets');

/**
 * Call with the goals of a month as they were and as they are, by Sales Rep; those of the team stand under null. People are paid
 * by what they have reached, and could have lowered it at their manager's till: so the manager reads of it too.
 */
export function tellOfLoweredGoals(
  { cloud, actor }: WorkCall,
  monthStart: string,
  before: Map<string | null, JsonRecord>,
  after: Map<string | null, JsonRecord>,
): void {
  const { id: store_id, timezone } = actor.store;
  // Those of a month to come are still being made.
  if (monthStart > businessDateInTimezone(cloud.now(), timezone)) return;
  const team = before.get(null);
  for (const rep of new Set([...before.keys(), ...after.keys()])) {
    // Without a goal of their own, a rep has the team's.
    const [goals, now] = [before, after].map((plan): JsonRecord => {
      const own = plan.get(rep);
      return Object.fromEntries(GOALS.map((goal) => [goal, firstNumber(own?.[goal], rep && team?.[goal])]));
    }) as [JsonRecord, JsonRecord];
    const lowered = GOALS.filter((goal) => (firstNumber(now[goal]) ?? 0) < (firstNumber(goals[goal]) ?? 0));
    if (lowered.length === 0) continue;
    const textOf = (field: string, goal: JsonRecord) =>
      valueText(cloud, store_id, { table: 'agent_targets', field, row: { [field]: firstNumber(goal[field]) } }) ??
      'none';
    const changes = lowered.map((goal) => `${fieldWord(goal)} ${textOf(goal, now)}, was ${textOf(goal, goals)}`);
    const name = displayName(cloud, actor.userId);
    const deed = {
      store_id,
      by: actor.userId,
      type: 'lowered_goals',
      subject: `Goals of Sales Reps lowered by ${name}`,
      body: 'These months had begun with higher ones. Please see whether that was meant to be before anybody is paid by them.',
      at: cloud.nowIso(),
      line: `${rep ? displayName(cloud, rep) : 'Team default'}, ${formatBusinessMonth(monthStart)}: ${changes.join('; ')}`,
    };
    tellOf(cloud, deed, leadersOf(cloud, store_id));
  }
}
