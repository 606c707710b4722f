import { useEffect, useEffectEvent } from 'react';
import { nowMs, SECOND_MS } from '#lib/time.ts';
import { claimDueCheckpoint, payoutStatusCountdownLabel } from '#services/marketplace/payouts/countdown.ts';
import { useNow } from '#ui/index.ts';

/** Calls `onDue` at each checkpoint that the payout passes while the screen is shown. */
export function usePayoutChecks(submittedAt: string | null | undefined, onDue: () => unknown): void {
  const check = useEffectEvent(onDue);
  useEffect(() => {
    if (!submittedAt) return;
    const claimed = new Set<number>();
    const claim = () => claimDueCheckpoint(Date.parse(submittedAt), nowMs(), claimed);
    // The read that brought the payout has answered for those already past.
    claim();
    const timer = setInterval(() => claim() && check(), SECOND_MS);
    return () => clearInterval(timer);
  }, [submittedAt]);
}

/** Ticks by itself, so that the list around it is not drawn each second. */
export function PayoutCountdown({ submittedAt }: { submittedAt: string | null }) {
  const now = useNow(SECOND_MS);
  return (
    <span role="timer" className="num">
      {payoutStatusCountdownLabel(Date.parse(submittedAt ?? ''), now)}
    </span>
  );
}
