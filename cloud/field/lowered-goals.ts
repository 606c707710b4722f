import { businessDateInTimezone, formatBusinessMonth } from '#lib/calendar/index.ts';
import { fieldWord } from '#lib/trade/field-words.ts';
import { firstNumber, type JsonRecord } from '#lib/values.ts';
import type { StoredRow } from '../core/database.ts';
import { enteredColumns } from '../core/tables.ts';
import type { WorkCall } from '../members/entries.ts';
import { displayName, leadersOf } from '../members/members.ts';
import { valueText } from '../messages/overruled.ts';
import { tellOf } from '../messages/send.ts';

export const GOALS = enteredColumns('agent_targets');

/** People are paid by what they have reached, and could have lowered it at their manager's till: so the manager reads of it too. */
function tellAsLowered({ cloud, actor }: WorkCall, monthStart: string, whose: string, changes: string[]): void {
  const { id: store_id, timezone } = actor.store;
  // Those of a month to come are still being made.
  if (changes.length === 0 || monthStart > businessDateInTimezone(cloud.now(), timezone)) return;
  const deed = {
    store_id,
    by: actor.userId,
    type: 'lowered_goals',
    subject: `Goals of Sales Reps lowered by ${displayName(cloud, actor.userId)}`,
    body: 'These months had begun with higher ones. Please see whether that was meant to be before anybody is paid by them.',
    at: cloud.nowIso(),
    line: `${whose}, ${formatBusinessMonth(monthStart)}: ${changes.join('; ')}`,
  };
  tellOf(cloud, deed, leadersOf(cloud, store_id));
}

/** Call with the goals of a month as they were and as they are, by Sales Rep; those of the team stand under null. */
export function tellOfLoweredGoals(
  call: WorkCall,
  monthStart: string,
  before: Map<string | null, JsonRecord>,
  after: Map<string | null, JsonRecord>,
): void {
  const { cloud, actor } = call;
  const team = before.get(null);
  const textOf = (field: string, goal: JsonRecord) =>
    valueText(cloud, actor.store.id, { table: 'agent_targets', field, row: { [field]: firstNumber(goal[field]) } }) ??
    'none';
  for (const rep of new Set([...before.keys(), ...after.keys()])) {
    // Without a goal of their own, a rep has the team's.
    const [goals, now] = [before, after].map((plan): JsonRecord => {
      const own = plan.get(rep);
      return Object.fromEntries(GOALS.map((goal) => [goal, firstNumber(own?.[goal], rep && team?.[goal])]));
    }) as [JsonRecord, JsonRecord];
    const lowered = GOALS.filter((goal) => (firstNumber(now[goal]) ?? 0) < (firstNumber(goals[goal]) ?? 0));
    const changes = lowered.map((goal) => `${fieldWord(goal)} ${textOf(goal, now)}, was ${textOf(goal, goals)}`);
    tellAsLowered(call, monthStart, rep ? displayName(cloud, rep) : 'Team default', changes);
  }
}

/** Call with a month's focus products as they were and as they are. */
export function tellOfLoweredProducts(
  call: WorkCall,
  monthStart: string,
  before: JsonRecord[],
  after: JsonRecord[],
): void {
  const { cloud, actor } = call;
  const about = { table: 'outlet_product_sales_targets', field: 'target_value' } as const;
  const textOf = (row: JsonRecord = {}) =>
    valueText(cloud, actor.store.id, { ...about, row: row as StoredRow }) ?? 'none';
  const changes = before.flatMap((goal) => {
    const now = after.find(({ product_id }) => product_id === goal.product_id);
    const isSame = now?.metric_type === goal.metric_type && Number(now?.target_value) >= Number(goal.target_value);
    return isSame || !goal.target_value ? [] : `${goal.product_name} ${textOf(now)}, was ${textOf(goal)}`;
  });
  tellAsLowered(call, monthStart, 'Focus products', changes);
}
