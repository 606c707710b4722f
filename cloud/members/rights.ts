import { ALL_RIGHTS, countsAs, RIGHTS_BY_MICRO_ROLE, type Right, rightsOfJob } from '#lib/trade/people/rights.ts';
import { type WordGroup, wordGroup } from '#lib/trade/word-group.ts';
import type { Database } from '../core/database.ts';
import { textList } from '../core/input.ts';
import type { Row } from '../core/tables.ts';

/** What somebody holds: single rights, or all of them. */
export type HeldRight = Right | typeof ALL_RIGHTS;

/** Whoever has a job, or was given a right without one. */
export const ANY_RIGHT = 'any right';

export const SALES_REPS = wordGroup('agent');

/** What may be asked of somebody at work: a right, or one of some jobs. */
export type Need = HeldRight | typeof ANY_RIGHT | WordGroup;

export const MICRO_ROLE_NAMES: Record<string, string> = {
  settings_editor: 'Settings editor',
  payout_officer: 'Payout officer',
  report_reader: 'Report reader',
  stock_counter: 'Stock counter',
  warehouse_builder: 'Warehouse builder',
};

export const jobRights = (role: string): readonly HeldRight[] => rightsOfJob(countsAs(role));

export const packsOf = (db: Database, memberId: string): Row<'role_packs'>[] =>
  textList(db.get('member_grants', memberId)?.pack_ids).flatMap((id) => db.get('role_packs', id) ?? []);

export const microRights = (db: Database, roleIds: string[]): HeldRight[] =>
  roleIds.flatMap((id) => RIGHTS_BY_MICRO_ROLE[db.get('role_definitions', id)?.role_key ?? ''] ?? []);

/** The rights of the job and of every micro-role that the member holds, by itself or in a pack. */
export function rightsOf(db: Database, member: Row<'store_members'>): readonly HeldRight[] {
  const ofJob = jobRights(member.role);
  if (ofJob.includes(ALL_RIGHTS)) return ofJob;
  const holders = [db.get('member_grants', member.id), ...packsOf(db, member.id)];
  const roleIds = holders.flatMap((holder) => textList(holder?.role_ids));
  return [...new Set([...ofJob, ...microRights(db, roleIds)])];
}
