import { beforeEach, expect, test } from 'vitest';
import { answerActionSheet, registerActionSheet } from '#platform/alerts.ts';
import { getOutboxRow } from '#services/outbox/queries.ts';
import { listOutboundStatusItems } from '#services/sync/health/status.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { queueChange } from '#tests/outbox.ts';
import { actionsFor } from './decide.ts';

useTestDatabase();
beforeEach(() => void resetDevice());

// The plain change is sent again without a question and turns `pending`. The one with a
// `conflict_hint` asks, is turned down, and must stay `failed`.
test.each([
  [{ name: 'Rice' }, [], 'pending'],
  [{ name: 'Rice', conflict_hint: { server: { name: 'Oil' } } }, ['Keep this phone’s change?'], 'failed'],
])('a retry replaces a version that is saved online only when told to (%#)', async (payload, asked, status) => {
  const questions: string[] = [];
  const stop = registerActionSheet((request) => {
    if (!request) return;
    questions.push(request.title);
    // The first button is the one that declines, as the second case shows: its row keeps its
    // status.
    answerActionSheet(request.buttons[0]);
  });
  await queueChange('products', 'p1', payload, { sync_status: 'failed', retry_policy_reason: 'needs_review' });
  const [upload] = (await listOutboundStatusItems()).items;
  await actionsFor(upload!).onRetryUpload(upload!);
  expect([questions, (await getOutboxRow(upload!.id))?.sync_status]).toEqual([asked, status]);
  stop();
});
