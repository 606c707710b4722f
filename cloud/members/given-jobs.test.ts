/*
 * Hires somebody or changes a job, then checks that the owner and the manager each read one notice
 * if the job is a manager's, and none otherwise.
 */
import { expect, test } from 'vitest';
import { cloud, manager, readBy } from '#tests/adum.ts';
import { demoMemberId } from '#tests/cloud.ts';

/**
 * The same person in both hiring rows, so only the role can explain a different outcome.
 */
const hire = (role: string) => ({ firstName: 'Efua', phone: '+233200000777', role, passcode: '246810' });

// The last column is the pattern that the notice must match, and null where none may appear.
test.each([
  ['a new manager', 'POST', 'create-member', hire('manager'), /Efua/],
  ['a cashier who is a manager now', 'PATCH', `${demoMemberId('akosua')}/role`, { role: 'manager' }, /Akosua/],
  ['a new cashier', 'POST', 'create-member', hire('cashier'), null],
  ['a cashier who keeps the store now', 'PATCH', `${demoMemberId('akosua')}/role`, { role: 'storekeeper' }, null],
])('who else runs the outlet from now on is read about: %s', async (_, method, path, body, named) => {
  await manager.succeed(method, `/stores/${manager.storeId}/staff/${path}`, body);
  const owner = await cloud.signIn('abena');
  // Whoever finds a manager's till open does it in his name, so he reads of it as well.
  for (const reader of [owner, manager])
    expect(await readBy(reader)).toEqual(named ? [expect.stringMatching(named)] : []);
});
