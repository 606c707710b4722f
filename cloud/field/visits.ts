import type { Right } from '#lib/trade/rights.ts';
import type { JsonRecord } from '#lib/values.ts';
import type { Call } from '../core/call.ts';
import type { Cloud } from '../core/cloud.ts';
import { pick, textList } from '../core/input.ts';
import { Refusal } from '../core/refusal.ts';
import { save } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { type Actor, actorOf } from '../members/access.ts';
import { entry } from '../members/entries.ts';
import type { Need } from '../members/rights.ts';

/** Either lets somebody end another's visit or day. */
export const FORCE_END_RIGHTS: Right[] = ['agents:manage', 'visits:read_all'];

/** Like `actorOf`, but a Sales Rep works only at an outlet that sells to businesses alone. */
export function fieldActorOf(call: Call, ...needs: Need[]): Actor {
  const actor = actorOf(call, ...needs);
  if (actor.member.role === 'agent' && textList(actor.store.target).join() !== 'b2b') {
    throw new Refusal(403, 'Sales Reps are not available at this outlet.', { code: 'SALES_REPS_OUTLET_UNAVAILABLE' });
  }
  return actor;
}

export const atFieldOutlet = entry(fieldActorOf);

/** An ended visit keeps its end. A second end may only add what the first lacked. */
export function lackedBy(visit: Row<'agent_visits'>, end: JsonRecord): JsonRecord {
  const blank = Object.keys(end).filter((field) => (visit as JsonRecord)[field] === null);
  return pick(end, blank);
}

/** A rep with two devices can begin two visits, but no device can hold both. The earlier ends where the later began. */
export function keepOneActiveVisit(cloud: Cloud, store_id: string, agent_user_id: string): void {
  const [latest, ...earlier] = cloud.db
    .where('agent_visits', { store_id, agent_user_id, status: 'active', deleted_at: null })
    .sort((a, b) => b.started_at.localeCompare(a.started_at));
  for (const { id } of earlier) save(cloud, 'agent_visits', { id, status: 'ended', ended_at: latest?.started_at });
}
