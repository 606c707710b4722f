// What the owner changes in the Control Centre while tills are away.

import { SECOND_MS } from '#lib/time.ts';
import { save } from '../../../cloud/core/rows.ts';
import { changingRights } from '../../../cloud/members/past-rights.ts';
import { newId, STANDSTILL_MS, short } from '../picks.ts';
import type { Room } from '../room.ts';

export const business: Room = {
  happenings: {
    'outlet renamed'({ time, cloud: { cloud } }, { storeId }, dice) {
      const name = `Outlet ${short(newId(dice))}`;
      time.note('cloud', `renames ${short(storeId)} to ${name}`);
      cloud.write(() => save(cloud, 'stores', { id: storeId, name }));
    },
    /** What somebody did before still counts, whenever it goes up. They do nothing until they have their job back. */
    async 'right taken away'(shop, till, dice) {
      const { cloud } = shop.cloud;
      const member = cloud.db.find('store_members', { store_id: till.storeId, user_id: till.userId });
      if (member?.role !== 'manager') return;
      const giveJob = (role: string) =>
        cloud.write(() =>
          changingRights(cloud, [member.id], () => save(cloud, 'store_members', { id: member.id, role })),
        );
      await shop.everybodyDone();
      await shop.time.pass(STANDSTILL_MS);
      // A backup proves nobody's rights, so what it has brought back is judged by those of the day on which it goes up.
      for (const each of shop.tills) if (!(await each.isProven())) return;
      shop.time.note('cloud', `makes ${till.person} a cashier`);
      giveJob('cashier');
      await shop.time.pass(dice.pick([2, 20, 90]) * SECOND_MS);
      // By the clock of their till, what they do at once may seem to lie before.
      giveJob('manager');
    },
  },
  views: { outlet: 'SELECT id AS key, name FROM stores WHERE id = ?1' },
};
