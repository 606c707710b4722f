/*
 * Joins the outlet's sale holds from the device with account payments and payouts from the cloud
 * into one sorted ledger. The cloud query comes first, because the local one needs its activity to
 * load the holds. Rows appear only when both halves belong to the same outlet and period. If the
 * cloud fails the rows are still built, and the notice names what they lack.
 */
import { useMemo } from 'react';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { compareStoreInstantsDesc } from '#lib/calendar/index.ts';
import { formatCurrency, knownCurrency } from '#lib/money.ts';
import { type EscrowTransfer, escrowBatchAllocationSummary } from '#services/marketplace/payouts/escrow-history.ts';
import { UNDER_WAY } from '#services/marketplace/payouts/hold-rules.ts';
import { buildPayoutLedgerRows } from '#services/marketplace/payouts/ledger.ts';
import { loadSaleHolds } from '#services/marketplace/payouts/sale-holds.ts';
import { payoutSourcesQuery } from '#services/marketplace/queries.ts';
import { collectPaymentsToRecords } from '#services/reports/orders/account-collects.ts';
import { Banner, Button, OfflineNotice, useAction } from '#ui/index.ts';
import { PayoutCountdown, usePayoutChecks } from './countdown.tsx';
import type { PayoutPeriod } from './period.tsx';

function PayoutUnderWay({ transfer, onCheck }: { transfer: EscrowTransfer; onCheck(): unknown }) {
  const { amountCents, currency, destination, items } = transfer;
  // The currency of the transfer is the default, and the allocation summary, which gets this
  // function, can pass another code for an amount.
  const money = (cents: number, code = currency) => formatCurrency(cents, knownCurrency(code));
  const check = useAction(onCheck);
  return (
    <Banner
      icon="hourglass-outline"
      title={`${money(amountCents)} is on its way to ${destination ?? 'your MoMo account'}`}
      action={<Button size="sm" variant="secondary" title="Check now" loading={check.busy} onPress={check.run} />}
    >
      {items.length > 1 && `${escrowBatchAllocationSummary(items, money)}. `}
      <PayoutCountdown submittedAt={transfer.createdAt} />
    </Banner>
  );
}

/** The outlet's holds, newest first: its sales from the device, its account payments and payouts from the cloud. */
export function usePayoutLedger(storeId: string, { start, end }: PayoutPeriod) {
  const cloud = useCloudQuery(payoutSourcesQuery, { storeId, start, end });
  const { collected, activity, recent } = cloud.data ?? {};
  // Names what a local answer belongs to. Whether activity has arrived is part of it, so holds
  // loaded without the payouts are not taken for complete ones.
  const question = `${storeId}:${start}:${end}:${Boolean(activity)}`;
  // Answers undefined while the cloud is loading, then runs again once loading or activity
  // changes.
  const sales = useLocalQuery(
    async (db) =>
      cloud.loading ? undefined : { question, holds: await loadSaleHolds(storeId, { start, end }, activity, db) },
    [question, activity, cloud.loading],
  );
  // The list of one period must not stand under the name of another, nor a sum that lacks the cloud's half.
  const holds = !cloud.loading && sales.data?.question === question ? sales.data.holds : undefined;
  // Stays undefined until the holds are known, which is different from an empty ledger. Failed
  // account payments count as none.
  const data = useMemo(
    () =>
      holds &&
      buildPayoutLedgerRows(
        holds,
        collectPaymentsToRecords(storeId, collected?.success ? collected.payments : []),
      ).sort((a, b) => compareStoreInstantsDesc(a.dateIso, b.dateIso)),
    [holds, collected, storeId],
  );

  // Restarts both halves, but the promise follows only the cloud, so a busy 'Check now' button
  // does not wait for the device query.
  function reload(): Promise<void> {
    sales.reload();
    return cloud.reload();
  }
  // Only the first transfer under way gets a banner, and its submission time is what drives the
  // repeated checks.
  const underWay = recent?.find(({ status }) => UNDER_WAY.includes(status));
  usePayoutChecks(underWay?.createdAt, reload);

  // Gives an empty string, one name, or 'account payments and payouts'. Before the cloud answers
  // both count as missing, so the warning below also waits for loading to end.
  const missing = [!collected?.success && 'account payments', !activity?.success && 'payouts']
    .filter(Boolean)
    .join(' and ');
  const notice = cloud.needsNetwork ? (
    <OfflineNotice when>
      {missing ? `These figures lack ${missing}. Connect to see all, and to pay out.` : 'Connect to pay out.'}
    </OfflineNotice>
  ) : (
    <>
      {!cloud.loading && missing && (
        <Banner
          tone="warning"
          action={<Button size="sm" variant="secondary" title="Try again" onPress={() => void reload()} />}
        >
          Could not load {missing}, so these figures are incomplete. {collected?.message ?? activity?.message}
        </Banner>
      )}
      {underWay && <PayoutUnderWay transfer={underWay} onCheck={reload} />}
    </>
  );

  // Loading ends with the first rows or with an error from the device query. For activityRows,
  // null means the payouts are not known, while an empty list means there are none.
  return {
    data,
    reload,
    notice,
    loading: !data && !sales.error,
    error: sales.error,
    activityRows: activity?.success ? activity.rows : null,
    /** Changes with the cloud's answer. */
    revision: cloud.data,
  };
}
