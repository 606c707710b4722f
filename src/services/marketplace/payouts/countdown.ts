// The wait for the provider's word on a payout.

export const PAYOUT_CLIENT_CHECK_SECONDS = [20, 60, 120];
export const PAYOUT_SERVER_CHECK_SECONDS = 300;

export function payoutStatusCountdownLabel(submittedMs: number, nowMs: number): string {
  if (!Number.isFinite(submittedMs)) return 'Checking with Hubtel';
  const elapsed = Math.max(0, (nowMs - submittedMs) / 1000);
  const next = [...PAYOUT_CLIENT_CHECK_SECONDS, PAYOUT_SERVER_CHECK_SECONDS].find((second) => second > elapsed);
  if (!next) return 'Waiting for Hubtel';
  const left = Math.ceil(next - elapsed);
  const clock = `${Math.floor(left / 60)}:${String(left % 60).padStart(2, '0')}`;
  return next === PAYOUT_SERVER_CHECK_SECONDS ? `Server check in ${clock}` : `Checking in ${clock}`;
}

/** Claims all that are due at once, so that a tab that slept through several checks only once. */
export function claimDueCheckpoint(submittedMs: number, nowMs: number, claimed: Set<number>): number | null {
  if (!Number.isFinite(submittedMs)) return null;
  const due = PAYOUT_CLIENT_CHECK_SECONDS.filter(
    (second) => (nowMs - submittedMs) / 1000 >= second && !claimed.has(second),
  );
  for (const second of due) claimed.add(second);
  return due.at(-1) ?? null;
}
