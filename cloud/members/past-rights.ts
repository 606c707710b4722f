// What members could do before their job, their packs or their membership changed: what they did with it may still be on
// its way up.

import { toIso } from '#lib/time.ts';
import type { Cloud } from '../core/cloud.ts';
import { textList } from '../core/input.ts';
import { create } from '../core/rows.ts';
import type { Row } from '../core/tables.ts';
import { type HeldRight, rightsOf } from './rights.ts';

type Member = Row<'store_members'>;

interface Held {
  role: string;
  rights: readonly HeldRight[];
}

const heldNow = (cloud: Cloud, member: Member): Held => ({
  role: member.role,
  rights: member.status === 'active' ? rightsOf(cloud.db, member) : [],
});

/** Answers what they held at any time. */
export function heldBy(cloud: Cloud, member: Member): (atMs: number) => Held {
  const past = cloud.db
    .where('past_rights', { member_id: member.id })
    .sort((a, b) => a.held_until.localeCompare(b.held_until));
  const now = heldNow(cloud, member);
  return (atMs) => {
    const then = past.find(({ held_until }) => held_until > toIso(atMs));
    return then ? { role: then.role, rights: textList(then.rights) as HeldRight[] } : now;
  };
}

/** Anybody can join by an outlet's code, under any name. Until they are given a job there is no work of theirs. */
export const hasEverHadJob = (cloud: Cloud, member: Member): boolean =>
  [heldNow(cloud, member), ...cloud.db.where('past_rights', { member_id: member.id })].some(
    ({ rights }) => textList(rights).length > 0,
  );

/** Whatever changes the rights of members runs in here. */
export function changingRights<Result>(cloud: Cloud, memberIds: string[], change: () => Result): Result {
  const read = () =>
    memberIds.flatMap((id) => {
      const member = cloud.db.get('store_members', id);
      return member ? { member_id: id, ...heldNow(cloud, member) } : [];
    });
  const before = read();
  const result = change();
  const after = new Set(read().map((held) => JSON.stringify(held)));
  for (const held of before)
    if (!after.has(JSON.stringify(held))) create(cloud, 'past_rights', { ...held, held_until: cloud.nowIso() });
  return result;
}
