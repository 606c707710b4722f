/*
 * Runs the recovery flow against canned answers, with spies in place of the action sheet and the
 * system's request. Each row names the state read first, the state a request would return, and the
 * expected result, so it also pins how often the user is asked and alerted.
 */
import { expect, test, vi } from 'vitest';
import { registerActionSheet } from '../alerts.ts';
import { ensurePlatformPermissionWithRecovery, PERMISSION_COPY } from './permissions.ts';

/**
 * A limited permission must pass although its `granted` and `canAskAgain` are both false, just as
 * in a blocked one; the status alone tells them apart.
 */
const RESPONSES = {
  open: { granted: false, status: 'prompt', canAskAgain: true },
  limited: { granted: false, status: 'limited', canAskAgain: false },
  blocked: { granted: false, status: 'denied', canAskAgain: false },
};

test.each([
  ['limited', 'blocked', { granted: true, asked: 0, alerts: 0 }],
  ['blocked', 'limited', { granted: false, asked: 0, alerts: 1 }],
  ['open', 'open', { granted: false, asked: 1, alerts: 0 }],
  ['open', 'blocked', { granted: false, asked: 1, alerts: 1 }],
] as const)('a permission that is %s, and on request %s: %j', async (before, after, outcome) => {
  const alert = vi.fn();
  registerActionSheet(alert);
  const request = vi.fn(async () => RESPONSES[after]);
  const granted = await ensurePlatformPermissionWithRecovery(
    async () => RESPONSES[before],
    request,
    PERMISSION_COPY.camera,
  );
  expect({ granted, asked: request.mock.calls.length, alerts: alert.mock.calls.length }).toEqual(outcome);
});
