/*
 * Checks the support tools: the triage verdicts, the text of an issue report, the sign-in
 * diagnosis and the posting of sync metrics. Device and session are reset before each test, so a
 * test that needs a signed-in user sets that up itself. Triage is tested on plain input, while the
 * diagnosis and metrics tests work on the stored token.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { secureStorage } from '#platform/secure-storage.ts';
import { ApiError } from '#services/cloud/api-error.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useTestDatabase } from '#tests/database.ts';
import { resetDevice } from '#tests/device.ts';
import { pretendSignedIn, resetSession } from '#tests/session.ts';
import { diagnoseAuthAndStore, getAuthStoreDiagnosticSummary } from './auth-store-diagnosis.ts';
import { buildIssueShareMessage } from './issue-report.ts';
import { logSyncMetrics } from './logging-service.ts';
import { buildDiagnosticTriage, type DiagnosticTriageInput } from './triage.ts';

const db = useTestDatabase();
beforeEach(() => {
  resetDevice();
  resetSession();
});
// The metrics test replaces the global `fetch`, which would otherwise leak into later tests.
afterEach(() => vi.unstubAllGlobals());

/**
 * Date.UTC carries negative minutes backwards from noon: ago(20) is 11:40 and ago(1440) is noon of
 * the day before.
 */
const ago = (minutes: number) => new Date(Date.UTC(2026, 0, 9, 12, -minutes)).toISOString();
/**
 * The sync at 11:50 came after the warning at 11:40, which is what lets it count as superseded.
 */
const blocked = { handshakeBlockSync: true, handshakeCapturedAt: ago(20), lastSuccessfulSyncAt: ago(10) };

// Each row gives the signals that differ from a quiet till, the verdict, and a part of its single
// reason. The 1440 and 1441 rows pin both sides of the one-day limit.
test.each<[Partial<DiagnosticTriageInput>, string, string]>([
  [{}, 'healthy', 'Outbound queue is clear'],
  [{ ownerSnapshotFailed: true, needsReview: 1 }, 'unclear', 'Could not read'],
  [blocked, 'healthy', 'earlier handshake warning'],
  [{ ...blocked, pending: 1 }, 'temporal', '1 item(s) waiting'],
  [{ ...blocked, handshakeRecommendedAction: 'update_app' }, 'needs_attention', 'recommended update_app'],
  [{ outboundReasons: ['server_fault'], maxPushAttempts: 6 }, 'temporal', 'server-engine'],
  [
    { outboundReasons: ['non_retriable', 'non_retriable', 'needs_review'] },
    'needs_attention',
    'non_retriable, needs_review.',
  ],
  [{ maxPushAttempts: 6 }, 'needs_attention', '6 server rejections'],
  [{ pending: 3, lastSuccessfulSyncAt: ago(1440) }, 'unclear', '3 pending'],
  [{ pending: 3, lastSuccessfulSyncAt: ago(1441) }, 'needs_attention', '1441 minutes'],
])('triage of %j', (signals, likely, reason) => {
  const zeros = { pending: 0, processing: 0, failed: 0, needsReview: 0, stuckProcessing: 0, unconfirmedOrphans: 0 };
  const triage = buildDiagnosticTriage({
    generatedAt: ago(0),
    ...zeros,
    maxPushAttempts: 0,
    outboundReasons: [],
    ...signals,
  });
  // The array has to match in length too, so a second reason would fail the test.
  expect(triage).toMatchObject({ likely, reasons: [expect.stringContaining(reason)] });
});

test('an issue report gives the detail only where it adds something', async () => {
  const report = await buildIssueShareMessage({ message: 'No', error: new ApiError('Locked', 423), screen: 'Cart' });
  expect(report).toContain('No\nDetail: Locked (HTTP 423)\n\nContext:\n  Screen: Cart\n\nEnvironment\n');
  expect(report).toContain('  User ID: N/A');
  expect(await buildIssueShareMessage({ message: 'No', error: new Error('No') })).toContain('No\n\nEnvironment\n');
});

test('the diagnosis names what is missing, hides the token, and never passes when it stopped', async () => {
  expect((await diagnoseAuthAndStore()).issues).toHaveLength(4);
  await pretendSignedIn();
  // With a table gone the diagnosis breaks off midway, after the token has been checked.
  await db.exec('DROP TABLE inventory');
  const summary = await getAuthStoreDiagnosticSummary();
  expect(summary).toMatch(/Token: ✓.*The diagnosis stopped/s);
  // Looks for the first 12 characters only, so a shortened token would be caught as well.
  expect(summary).not.toContain((await secureStorage.getAuthToken())!.slice(0, 12));
});

test.each([
  [500, false, true],
  [401, false, false],
  [401, true, true],
])('metrics answered %i, token replaced meanwhile: %s; still signed in: %s', async (status, isReplaced, staysIn) => {
  await pretendSignedIn();
  vi.stubGlobal('fetch', async () => {
    // Swaps the token while the request is under way, so the 401 belongs to one no longer in use.
    if (isReplaced) await secureStorage.setAuthToken('newer');
    return new Response(null, { status });
  });
  // This must resolve even when the answer is a 500, or the test fails before its expectation.
  await logSyncMetrics({});
  expect(useAuthStore.getState().isAuthenticated).toBe(staysIn);
});
