import { useState } from 'react';
import { refreshQueries, useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useOrderNumbers } from '#features/shared/use-order-numbers.ts';
import { useStoreTimezone } from '#features/shared/use-store-timezone.ts';
import { useSafeBackHandler } from '#features/shell/navigation.tsx';
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { formatStoreDateTime } from '#lib/calendar/index.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { formatCurrency } from '#lib/money.ts';
import { dotted } from '#lib/values.ts';
import { showSuccessToast } from '#platform/toast.ts';
import { listWaitingRefunds } from '#services/sales/money-back/waiting-refunds.ts';
import {
  type ReconciliationIssue,
  reconciliationIssuesQuery,
  resolveStoreCommerceReconciliationIssue,
} from '#services/sales/payments/reconciliation-issues.ts';
import { useAuthStore } from '#stores/auth-store.ts';
import {
  Banner,
  Button,
  Card,
  EmptyState,
  FormError,
  LoadState,
  Page,
  Row,
  Segmented,
  Stack,
  Text,
  TextField,
  useForm,
} from '#ui/index.ts';
import { WaitingRefunds } from './waiting-refunds.tsx';

const STATES = [
  { id: 'open', label: 'Open' },
  { id: 'resolved', label: 'Resolved' },
];

const refresh = () => refreshQueries(reconciliationIssuesQuery);

function ResolutionForm({ storeId, issueId }: { storeId: string; issueId: string }) {
  // Kept until it has worked, so that another try after a lost answer is the same resolution.
  const [idempotencyKey, setKey] = useState(newSyncUuid);
  const [failure, setFailure] = useState<string | null>(null);
  const form = useForm({
    initial: { reason: '' },
    failure: 'Unable to resolve payment issue.',
    onError: setFailure,
    async onSubmit(values) {
      const reason = values.reason.trim();
      if (reason.length < 5) throw new FormError({ reason: 'Enter a resolution reason of at least five characters.' });
      setFailure(null);
      const answer = await resolveStoreCommerceReconciliationIssue({ storeId, issueId, reason, idempotencyKey });
      if (!answer.ok) throw new Error(answer.reason ?? 'Issue resolution was rejected.');
      showSuccessToast(answer.idempotent ? 'Resolution was already recorded.' : 'Issue resolved and audited.');
      form.reset();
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
  const waiting = useLocalQuery(['sync_queue', 'transactions'], () => listWaitingRefunds(storeId), [storeId]);
  const issues = useCloudQuery(reconciliationIssuesQuery, storeId ? { storeId, state } : null);
  const numberOf = useOrderNumbers(issues.data?.flatMap(({ sale_id }) => sale_id ?? []) ?? []);
  const about = ({ sale_id, payment_ref, created_at }: ReconciliationIssue) =>
    dotted(
      sale_id && `Order ${numberOf(sale_id)}`,
      payment_ref,
      created_at && formatStoreDateTime(created_at, timeZone),
    );

  return (
    <Page title="Payment issues" maxWidth={720} onBack={useSafeBackHandler('/orders')} onRefresh={refresh}>
      <WaitingRefunds refunds={waiting.data ?? []} storeId={storeId} currency={currency} />
      <Segmented label="Show" options={STATES} value={state} onChange={setState} />
      <LoadState
        of={issues}
        empty={
          <EmptyState
            icon="checkmark-circle-outline"
            title={waiting.data?.length && state === 'open' ? 'No other open issues' : `No ${state} issues`}
            description="A payment that came twice, or without a sale, shows up here."
          />
        }
      >
        {(rows) =>
          rows.map((issue) => (
            <Card key={issue.id}>
              <Stack>
                <Row align="start">
                  <Stack gap={2} grow>
                    <Text weight="semiBold">
                      {issue.summary ?? issue.kind?.replaceAll('_', ' ') ?? 'Payment issue'}
                    </Text>
                    <Text variant="sm" tone="muted">
                      {about(issue)}
                    </Text>
                  </Stack>
                  <Text weight="bold" numeric>
                    {issue.amount_cents !== null && formatCurrency(issue.amount_cents, currency)}
                  </Text>
                </Row>
                {state === 'open' && <ResolutionForm storeId={storeId} issueId={issue.id} />}
              </Stack>
            </Card>
          ))
        }
      </LoadState>
    </Page>
  );
}
