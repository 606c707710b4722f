/*
 * Brings together money problems from two sources: refunds and double payments from the database
 * on the device, and reconciliation issues from the cloud. The Open and Resolved switch sets which
 * cloud rows are asked for and whether settled refunds are drawn, while open cases and waiting
 * refunds stay above it in both states. An open cloud issue carries its own form, which sends a
 * reason and then refreshes the cloud query so that the list catches up.
 */
import { useState } from 'react';
import type { LocalDb } from '#db/types.ts';
import { refreshQueries, useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useOrderNumbers } from '#features/shared/use-order-numbers.ts';
import { useStoreTimezone } from '#features/shared/use-store-timezone.ts';
import { useSafeBackHandler } from '#features/shell/navigation.tsx';
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { formatStoreDateTime } from '#lib/calendar/index.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { UserError } from '#lib/user-error.ts';
import { showSuccessToast } from '#platform/toast.ts';
import { listPaidTwice } from '#services/sales/money-back/paid-twice.ts';
import { listDecidedRefunds, listWaitingRefunds } from '#services/sales/money-back/waiting-refunds.ts';
import {
  type ReconciliationIssue,
  reconciliationIssuesQuery,
  resolveStoreCommerceReconciliationIssue,
} from '#services/sales/payments/online/reconciliation-issues.ts';
import { useAuthStore } from '#state/auth-store.ts';
import {
  Banner,
  Button,
  EmptyState,
  FormError,
  LoadState,
  Page,
  Row,
  Segmented,
  Stack,
  TextField,
  useForm,
} from '#ui/index.ts';
import { IssueCard } from './issue-card.tsx';
import { PaidTwiceCases } from './paid-twice-cases.tsx';
import { SettledRefunds } from './settled-refunds.tsx';
import { WaitingRefunds } from './waiting-refunds.tsx';

const STATES = [
  { id: 'open', label: 'Open' },
  { id: 'resolved', label: 'Resolved' },
];

/**
 * Used until the first local read has data, so that the lists below can be counted and drawn
 * without a check for undefined.
 */
const NO_REFUNDS = { waiting: [], decided: [], cases: [] };

/**
 * Gives one object for the three lists, so the screen gets them together or, if one read fails,
 * not at all.
 */
async function readRefunds(storeId: string, db?: LocalDb) {
  // The awaits inside the array run from left to right, so the second read starts when the first
  // is done.
  const [waiting, decided] = [await listWaitingRefunds(storeId, db), await listDecidedRefunds(storeId, db)];
  return { waiting, decided, cases: await listPaidTwice(storeId, db) };
}

/**
 * Covers the cloud issues. The refunds on the device come from `useLocalQuery` and are not asked
 * for again by this call.
 */
const refresh = () => refreshQueries(reconciliationIssuesQuery);

function ResolutionForm({ storeId, issueId }: { storeId: string; issueId: string }) {
  // Kept until it has worked, so that another try after a lost answer is the same resolution.
  const [idempotencyKey, setKey] = useState(newSyncUuid);
  // Holds the message for the banner above the button. It is cleared once a new try has passed the
  // length check.
  const [failure, setFailure] = useState<string | null>(null);
  const form = useForm({
    initial: { reason: '' },
    failure: 'Unable to resolve payment issue.',
    onError: setFailure,
    // A throw at one step skips the steps after it. The typed reason and the key are therefore
    // still there for the next try.
    async onSubmit(values) {
      const reason = values.reason.trim();
      // Counts after trimming, so "paid " has four characters and is refused before anything is
      // sent.
      if (reason.length < 5) throw new FormError({ reason: 'Enter a resolution reason of at least five characters.' });
      setFailure(null);
      const answer = await resolveStoreCommerceReconciliationIssue({ storeId, issueId, reason, idempotencyKey });
      // A refusal arrives as an ordinary answer. Throwing turns it into a failure of the form, so
      // the success message and the reset below are not reached.
      if (!answer.ok) throw new UserError(answer.reason ?? 'Issue resolution was rejected.');
      // An answer marked `idempotent` counts as success too, and the form is cleared in the same
      // way.
      showSuccessToast(answer.idempotent ? 'Resolution was already recorded.' : 'Issue resolved and audited.');
      form.reset();
      // The old key has done its work. Keeping it would make a later submission look like a repeat
      // of this one.
      setKey(newSyncUuid());
      await refresh();
    },
  });
  return (
    <form noValidate onSubmit={form.submit}>
      <Stack gap="sm">
        <TextField label="How was it resolved?" {...form.field('reason')} />
        {failure && <Banner tone="danger">{failure}</Banner>}
        <Row justify="end">
          <Button type="submit" variant="secondary" title="Resolve" loading={form.busy} />
        </Row>
      </Stack>
    </form>
  );
}

export function PaymentIssuesScreen() {
  const storeId = useAuthStore((state) => state.selectedStore?.id ?? '');
  const [currency, timeZone] = [useTillCurrency(), useStoreTimezone(storeId)];
  const [state, setState] = useState('open');
  // They are on the device, so they show without a network too.
  const refunds = useLocalQuery((db) => readRefunds(storeId, db), [storeId], { also: ['sync_queue'] });
  const { waiting, decided, cases } = refunds.data ?? NO_REFUNDS;
  // `cases` holds ended ones as well. The open ones go to the banners, and `SettledRefunds` gets
  // the whole list and picks the ended ones.
  const open = cases.filter(({ closed }) => !closed);
  const isOpen = state === 'open';
  // Tells whether refunds already show something in the chosen state, which turns "No open issues"
  // into "No other open issues". Under Resolved, more cases than open ones means that some have
  // ended: with nothing decided, 3 cases and 2 open give true, 2 and 2 give false.
  const hasRefunds = isOpen ? waiting.length + open.length > 0 : decided.length + cases.length > open.length;
  // Without a selected store there are no parameters to ask with, so null is passed. `state` is
  // one of the parameters, so the switch asks for other rows.
  const issues = useCloudQuery(reconciliationIssuesQuery, storeId ? { storeId, state } : null);
  // An issue may have no sale. The empty array makes `flatMap` drop it, so ids 7, null, 9 become
  // 7, 9.
  const numberOf = useOrderNumbers(issues.data?.flatMap(({ sale_id }) => sale_id ?? []) ?? []);
  // Builds the two props that name an issue on its card. Without a sale `order` stays empty, and
  // the payment reference in `about` is what identifies it.
  function words({ sale_id, payment_ref, customer_name, created_at }: ReconciliationIssue) {
    const order = sale_id && numberOf(sale_id);
    const about = [
      // An order that was paid at once is named by its payment.
      order === payment_ref ? null : payment_ref,
      customer_name,
      created_at && formatStoreDateTime(created_at, timeZone),
    ];
    return { order, about };
  }
  const place = { currency, timeZone };

  return (
    <Page maxWidth={720} onBack={useSafeBackHandler('/orders')} onRefresh={refresh}>
      <PaidTwiceCases cases={open} {...place} />
      <WaitingRefunds refunds={waiting} storeId={storeId} currency={currency} />
      <Segmented label="Show" options={STATES} value={state} onChange={setState} />
      {!isOpen && <SettledRefunds decided={decided} cases={cases} {...place} />}
      <LoadState
        of={issues}
        empty={
          <EmptyState
            icon="checkmark-circle-outline"
            title={hasRefunds ? `No other ${state} issues` : `No ${state} issues`}
            description="A payment that came twice, or without a sale, shows up here."
          />
        }
      >
        {(rows) =>
          rows.map((issue) => (
            <IssueCard
              key={issue.id}
              title={issue.summary ?? issue.kind?.replaceAll('_', ' ') ?? 'Payment issue'}
              {...words(issue)}
              cents={issue.amount_cents}
              currency={currency}
            >
              {isOpen && <ResolutionForm storeId={storeId} issueId={issue.id} />}
            </IssueCard>
          ))
        }
      </LoadState>
    </Page>
  );
}
