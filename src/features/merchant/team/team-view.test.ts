/*
 * Checks which actions `memberActionKeys` offers and in what order, by comparing the keys joined
 * with spaces.
 */
import { expect, test } from 'vitest';
import { memberActionKeys } from './team-view.ts';

/**
 * A viewer who is online and may do everything; the cases override only what differs for them.
 */
const manager = { isOnline: true, canInviteMembers: true, canManageMembers: true, canRotatePasscodes: true };

test.each([
  ['owner', 'active', {}, ''],
  ['owner', 'active', { isCurrentUser: true }, 'passcode'],
  ['manager', 'active', { isCurrentUser: true }, 'role passcode'],
  ['cashier', 'active', { isOnline: false }, 'role suspend remove'],
  ['cashier', 'suspended', {}, 'unsuspend remove'],
  ['cashier', 'revoked', {}, 'restore remove'],
])('what is offered for a %s who is %s, seen with %j', (role, status, viewer, keys) => {
  expect(memberActionKeys({ role, status }, { ...manager, ...viewer }).join(' ')).toBe(keys);
});
