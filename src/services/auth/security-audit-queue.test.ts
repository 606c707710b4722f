import { expect, test } from 'vitest';
import { setCurrentStore } from '#state/auth-store.ts';
import { resetDevice } from '#tests/device.ts';
import { enqueueSecurityAuditEvent, flushSecurityAuditQueue } from './security-audit-queue.ts';

async function record(count: number): Promise<void> {
  for (let n = 1; n <= count; n++) {
    await enqueueSecurityAuditEvent({ action: 'session_unlock_fail', entityType: 'session', payload: { n } });
  }
}

test('an event goes to the outlet where it happened, and only once', async () => {
  const { requests } = resetDevice(() => ({}));
  setCurrentStore('adum');
  await record(2);
  setCurrentStore('tafo');
  await record(1);
  const [result] = await Promise.all([flushSecurityAuditQueue(), flushSecurityAuditQueue()]);
  expect(result).toEqual({ sent: 1, remaining: 2 });
  setCurrentStore('adum');
  await flushSecurityAuditQueue();
  expect(requests.map(({ path, body }) => [path, body.events.length])).toEqual([
    ['/stores/tafo/audit-events', 1],
    ['/stores/adum/audit-events', 2],
  ]);
});

test('the newest fifty wait for a network, and one recorded during a send is not lost', async () => {
  const { requests, setOnline } = resetDevice(() => record(1));
  setCurrentStore('adum');
  await record(51);
  setOnline(false);
  expect(await flushSecurityAuditQueue()).toEqual({ sent: 0, remaining: 50 });
  setOnline(true);
  expect(await flushSecurityAuditQueue()).toEqual({ sent: 20, remaining: 31 });
  expect(requests[0]!.body.events[0].payload).toEqual({ n: 2 });
});
