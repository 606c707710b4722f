/*
 * Takes ticked holds through a review to a payout, and returns the pieces a screen places: table
 * selection, notice, action bar and review sheet. The caller owns the ticked keys; the hook holds
 * only the open review. Pressing the bar asks for a review, a ready review opens the sheet, and
 * the sheet sends the request that came with it. A payout that got no answer takes over the notice
 * and blocks new payouts until it is settled. After a send, whatever came of it, the review closes
 * and the cloud queries are refreshed.
 */
import { useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { PAYOUT_NETWORKS } from '#features/shared/payout-networks.ts';
import { refreshQueries } from '#features/shared/use-cloud-query.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { router } from '#features/shell/navigation.tsx';
import { formatCurrency } from '#lib/money.ts';
import { counted } from '#lib/quantity.ts';
import { errorMessage, sumBy } from '#lib/values.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import {
  canPayOutPosEscrowRow,
  payoutItemOf,
  payoutRowSelectionKey,
  selectEligiblePayoutRows,
} from '#services/marketplace/payouts/hold-rules.ts';
import { netCentsOf } from '#services/marketplace/payouts/ledger.ts';
import {
  ESCROW_PAYOUT_KYC_MESSAGE,
  ESCROW_PAYOUT_KYC_TITLE,
  isVerificationMissing,
  type PayoutReview,
  type PayoutSetup,
  reviewPayout,
  sendPayout,
  unansweredPayout,
} from '#services/marketplace/payouts/pay-out.ts';
import { escrowActivityQuery, payoutSourcesQuery } from '#services/marketplace/queries.ts';
import type { OrderTicket } from '#services/reports/orders/tickets.ts';
import type { PayoutBatchRequest } from '#services/sales/payments/online/escrow.ts';
import {
  Banner,
  Button,
  confirm,
  KeyValueList,
  Row,
  Sheet,
  Stack,
  showInfo,
  showSuccessToast,
  showWarningToast,
  Total,
  useAction,
} from '#ui/index.ts';

interface PayOutSettings {
  storeId: string;
  currency: string;
  /** Those that are listed. A ticked hold that a filter hides is not paid out. */
  holds: readonly OrderTicket[];
  /**
   * May contain keys of holds that are not listed or cannot be paid out; the hook narrows them
   * before it uses them.
   */
  keys: ReadonlySet<string>;
  onSelect(keys: ReadonlySet<string>): void;
}

/**
 * Typed as a Record over PayoutSetup, so a new kind of missing setup does not compile until it has
 * a button and a place to go.
 */
const SETUPS: Record<PayoutSetup, { button: string; open(storeId: string): void }> = {
  verification: { button: 'Verify the business', open: () => router.push('/merchant/profile') },
  account: {
    button: 'Add payout account',
    open: (storeId) => router.push({ pathname: '/merchant/outlets/[storeId]', params: { storeId, tab: 'payments' } }),
  },
};

interface Refusal {
  title: string;
  message: string;
  missing?: PayoutSetup;
}

/** With the way to what is missing, where something can be set up. */
async function tellRefusal(storeId: string, { title, message, missing }: Refusal): Promise<void> {
  // With nothing to set up there is only a message to show.
  if (!missing) return showInfo(title, message);
  const setup = SETUPS[missing];
  // Waits for the person's choice, and 'Not now' leaves them where they are. While it waits, the
  // action that called it stays busy.
  if (await confirm(title, message, { confirmText: setup.button, cancelText: 'Not now' })) setup.open(storeId);
}

/**
 * A payout touches both the ledger's sources and the activity list, so the two are refreshed
 * together.
 */
const refresh = () => refreshQueries(payoutSourcesQuery, escrowActivityQuery);

/** From ticking holds to the cloud's answer. Without the right to pay out, every piece is empty. */
export function usePayOut({ storeId, currency, holds, keys, onSelect }: PayOutSettings) {
  const mayPay = usePermission(storeId).can('payments', 'payout');
  const { isOnline } = useNetworkStatus();
  const [review, setReview] = useState<PayoutReview | null>(null);
  const eligible = holds.filter(canPayOutPosEscrowRow);
  // What is paid is the overlap of listed, eligible and ticked. With three holds listed, two of
  // them eligible, and keys for one of those two and for a hidden hold, exactly one is chosen.
  const chosen = eligible.filter((hold) => keys.has(payoutRowSelectionKey(hold)));

  // No money moves here. A ready review only opens the sheet; on any other outcome the lists are
  // refreshed first, so the message appears over current figures.
  const start = useAction(async () => {
    const answer = await reviewPayout({ storeId, items: chosen.map(payoutItemOf) });
    if (answer.outcome === 'ready') return setReview(answer);
    await refresh();
    await tellRefusal(storeId, answer);
  });

  // Takes the request as an argument because it has two sources: the review sheet and the banner
  // for an unanswered payout.
  const send = useAction(async (request: PayoutBatchRequest) => {
    try {
      const answer = await sendPayout(request);
      // A refusal keeps the ticks, so the person can try again once the cause is dealt with. Any
      // other outcome clears them.
      if (answer.outcome === 'refused') await tellRefusal(storeId, answer);
      else onSelect(new Set());
      if (answer.outcome === 'sent')
        showSuccessToast(`Payout of ${formatCurrency(request.expectedAmountCents, currency)} submitted`);
      if (answer.outcome === 'unanswered') showWarningToast(answer.message ?? 'No answer came.');
    } catch (error) {
      // Reached when something throws. A payout whose answer never came is a normal outcome of
      // sendPayout and is told apart above.
      showInfo('Nothing was paid out', errorMessage(error));
    }
    // Runs after success, refusal and error alike. Closing the review also lets the check for an
    // unanswered payout below run again.
    setReview(null);
    await refresh();
  });

  // Looked up on each render and not kept in state. It is skipped while a review is open, so the
  // notice does not change behind the sheet.
  const unanswered = mayPay && !review ? unansweredPayout(storeId) : null;
  // A hook cannot be called conditionally, so this query runs without the right to pay out too,
  // and mayPay is applied to its result.
  const { data: isUnverified } = useLocalQuery((db) => isVerificationMissing(storeId, db), [storeId]);
  const unverified = mayPay && isUnverified && (
    <Banner
      tone="warning"
      title={ESCROW_PAYOUT_KYC_TITLE}
      action={
        <Button
          size="sm"
          variant="secondary"
          title={SETUPS.verification.button}
          onPress={() => SETUPS.verification.open(storeId)}
        />
      }
    >
      {ESCROW_PAYOUT_KYC_MESSAGE}
    </Banner>
  );
  // Shows one banner at a time, and the unanswered payout comes before missing verification. 'Send
  // again' passes on the request that was found, not one built from the current ticks.
  const notice = unanswered ? (
    <Banner
      tone="warning"
      title={`No answer to the payout of ${formatCurrency(unanswered.expectedAmountCents, currency)}`}
      action={
        <Button
          size="sm"
          variant="secondary"
          title="Send again"
          disabled={!isOnline}
          loading={send.busy}
          onPress={() => void send.run(unanswered)}
        />
      }
    >
      It may have gone through. Send it again to find out: it is paid only once.
    </Banner>
  ) : (
    unverified
  );

  // Shown as soon as one hold is eligible, ticked or not. The label sums the net cents of the
  // chosen holds: 1200 and 800 make a button for 2000 cents. An unanswered payout disables it, so
  // that a second one cannot start beside it.
  const bar = mayPay && eligible.length > 0 && (
    <HoldsPayoutBar
      payLabel={chosen.length > 0 ? `Pay out ${formatCurrency(sumBy(chosen, netCentsOf), currency)}` : 'Pay out'}
      disabled={chosen.length === 0 || !isOnline || Boolean(unanswered)}
      loading={start.busy}
      onSelectAll={() => onSelect(selectEligiblePayoutRows(holds))}
      onClear={() => onSelect(new Set())}
      onPayOut={start.run}
    />
  );

  // The keys are rebuilt from the chosen holds, so the ticks in the table always agree with the
  // amount on the button.
  const selection = {
    keys: new Set(chosen.map(payoutRowSelectionKey)),
    onChange: onSelect,
    canTick: canPayOutPosEscrowRow,
  };
  // The review's own currency wins over the outlet's when it has one.
  const sheet = review && (
    <ReviewSheet
      review={review}
      currency={review.currency ?? currency}
      busy={send.busy}
      onSend={() => void send.run(review.request)}
      onClose={() => setReview(null)}
    />
  );
  return { selection: mayPay ? selection : undefined, notice, bar, sheet };
}

type BarProps = { payLabel: string; disabled: boolean; loading: boolean } & Record<
  'onSelectAll' | 'onClear' | 'onPayOut',
  () => void
>;

/**
 * The rest props carry only disabled and loading, and only the pay button gets them, so the
 * selection can still be changed while paying is blocked.
 */
const HoldsPayoutBar = ({ payLabel, onSelectAll, onClear, onPayOut, ...state }: BarProps) => (
  <Row justify="flex-end" wrap grow>
    <Button
      variant="ghost"
      title="Select all"
      aria-label="Select all eligible payout holds in this date range"
      onPress={onSelectAll}
    />
    <Button variant="ghost" title="Clear" aria-label="Clear payout selection" onPress={onClear} />
    <Button
      {...state}
      title={payLabel}
      aria-label="Pay out selected holds to your MoMo account"
      aria-description={payLabel}
      onPress={onPayOut}
    />
  </Row>
);

/**
 * While busy, Cancel is disabled and the send button shows its progress. Reasons for holds left
 * out are listed once each: three holds with two different reasons give '3' in the title and two
 * reasons below it.
 */
function ReviewSheet({
  review,
  currency,
  busy,
  onSend,
  onClose,
}: {
  review: PayoutReview;
  currency: string;
  busy: boolean;
  onSend(): void;
  onClose(): void;
}) {
  const { profile, request, leftOut } = review;
  // The button and the total both show the amount inside the request, so what the person agrees to
  // is what is sent.
  const cents = request.expectedAmountCents;
  return (
    <Sheet
      visible
      title="Review payout"
      subtitle="A payout cannot be called back."
      busy={busy}
      onClose={onClose}
      footer={
        <>
          <Button variant="secondary" title="Cancel" disabled={busy} onPress={onClose} />
          <Button title={`Send ${formatCurrency(cents, currency)}`} needsNetwork loading={busy} onPress={onSend} />
        </>
      }
    >
      <Stack gap="md">
        {leftOut.length > 0 && (
          <Banner tone="warning" title={`${counted(leftOut.length, 'hold')} left out`}>
            {[...new Set(leftOut.map(({ reason }) => reason))].join(' ')}
          </Banner>
        )}
        <KeyValueList
          items={[
            { label: 'To', value: profile.account_name },
            { label: 'Number', value: profile.masked_account_number },
            {
              label: 'Network',
              value: PAYOUT_NETWORKS.find(({ id }) => id === profile.mobile_network)?.label ?? profile.mobile_network,
            },
          ]}
        />
        <Total label="Payout" note={counted(request.items.length, 'hold')} cents={cents} currency={currency} />
      </Stack>
    </Sheet>
  );
}
