/*
 * Reads the payout totals of a store and period from the local database and shows them as a row of
 * figures that open the matching report. The zeros used before the first read are marked as not
 * ready, so they are not taken for real totals.
 */
import { untilLoaded } from '#features/reports/orders/stat-cards.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { PAYOUTS_ROUTES } from '#features/shell/chrome/retail-menu.ts';
import { router } from '#features/shell/navigation.tsx';
import type { PayoutRange } from '#services/marketplace/payouts/escrow-history.ts';
import { loadPayoutMoneyPicture, NO_PAYOUT_SOURCE_ERRORS } from '#services/marketplace/payouts/money-picture.ts';
import { PageStats } from '#ui/index.ts';
import { type PayoutPage, payoutMoneyStripItems } from './stat-items.ts';

const NOTHING = {
  totals: { sentCents: 0, heldCents: 0, inProgressCents: 0, reviewCents: 0 },
  sourceErrors: NO_PAYOUT_SOURCE_ERRORS,
};

/** The last figures stay while the next are read. */
function usePayoutMoneyPicture(storeId: string, { start, end }: PayoutRange, revision: unknown) {
  // The loader does not use the revision; listing it among the dependencies is what makes a change
  // read again.
  const { data } = useLocalQuery(
    (db) => loadPayoutMoneyPicture(storeId, { start, end }, db),
    [storeId, start, end, revision],
  );
  return { ...(data ?? NOTHING), ready: data !== undefined };
}

interface PayoutMoneyStripProps {
  storeId: string;
  currencyCode: string;
  range: PayoutRange;
  page: PayoutPage;
  /** Reads again when this changes. */
  revision?: unknown;
}

export function PayoutMoneyStrip({ storeId, currencyCode, range, page, revision }: PayoutMoneyStripProps) {
  const { totals, ready, sourceErrors } = usePayoutMoneyPicture(storeId, range, revision);
  const onOpen = (key: string) => router.push(key === 'held' ? PAYOUTS_ROUTES.holds : PAYOUTS_ROUTES.activity);
  // Each figure waits on its own source: an activity error affects 'sent' alone, and a goods error
  // the rest.
  const items = payoutMoneyStripItems({ totals, currencyCode, page, onOpen }).flatMap(({ key, ...item }) =>
    untilLoaded(ready && !(key === 'sent' ? sourceErrors.activity : sourceErrors.goods), [item]),
  );
  return <PageStats items={items} />;
}
