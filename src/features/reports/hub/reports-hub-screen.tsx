/*
 * Shows the hub from which reports are opened: a search field, today's sales, a notice of pending
 * sync and a grid of cards. A saved catalog fills in while a new one is fetched; whichever is in
 * use is turned into entries with a state, and the search narrows those. A press on a card goes to
 * its report or tells why it is locked. Today's figures have a gate and a query of their own, so
 * lacking that right costs the user only that block.
 */
import { type CSSProperties, useMemo } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { router, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { counted } from '#lib/quantity.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { showPermissionDenied } from '#services/auth/permissions/permission-notice.ts';
import { getReportCatalog, readCachedReportCatalog } from '#services/reports/catalog.ts';
import { countPendingSync } from '#services/reports/pending-sync.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { getReportAccent } from '#ui/charts/index.ts';
import {
  Banner,
  Button,
  Card,
  cx,
  FittingMoney,
  Icon,
  LoadState,
  moneyFigure,
  NoResults,
  Page,
  Placeholder,
  SearchField,
  Skeleton,
  Text,
  useThemeStore,
} from '#ui/index.ts';
import { DaySumsLine } from '../frame/day-sums-line.tsx';
import { PendingSyncBanner } from '../frame/report-controls.tsx';
import { ReportAreas, useReportSearch } from '../report-search.tsx';
import { useOutletSales } from '../use-outlet-sales.ts';
import { useTillReportGate } from '../use-till-report-gate.ts';
import { composeTillHubEntries, domainLabel, type TillHubEntry } from './hub-entries.ts';
import styles from './reports-hub.module.css';

/**
 * Entries stay undefined until the permissions are known, so no card is offered and then taken
 * back. Going online or offline is among the query's dependencies and makes it read the catalog
 * again.
 */
function useHubEntries(storeId: string | undefined) {
  const { can, loading } = usePermission();
  const { isOnline } = useNetworkStatus();
  const fetched = useLocalQuery(
    async () => (storeId ? getReportCatalog(storeId, can) : null),
    [storeId, can, isOnline],
  );
  // The cards do not wait for a slow network.
  const saved = useMemo(() => (storeId ? readCachedReportCatalog(storeId) : null), [storeId]);
  // The fetched catalog counts only once its read has ended. Until then, or if it brought nothing,
  // the saved one is used, and with neither the catalog is null.
  const catalog = (!fetched.loading && fetched.data) || saved;
  // The last argument matters only without a catalog: reports outside the core then come as
  // 'coming' and hold their places instead of being left out.
  const entries: TillHubEntry[] | undefined = loading
    ? undefined
    : composeTillHubEntries(catalog, can, fetched.loading);
  return { entries, isCoreAlone: catalog?.source === 'offline_core', reload: fetched.reload };
}

/** Without it, who looks for one of the others would take it for gone. */
function CoreAloneNotice({ onTryAgain }: { onTryAgain(): void }) {
  // Offline a new try would be pointless, so the button shows only while there is a connection.
  const { isOnline } = useNetworkStatus();
  return (
    <Banner
      icon="cloud-offline-outline"
      action={isOnline && <Button size="sm" variant="secondary" title="Try again" onPress={onTryAgain} />}
    >
      These reports work without the internet. The others come once this device has reached the server.
    </Banner>
  );
}

export function ReportsHubScreen() {
  const store = useAuthStore((state) => state.selectedStore);
  const goBack = useSafeBackHandler();
  // The text goes to the search field, and the rest stays together as one object because
  // ReportAreas takes it whole.
  const { search, ...find } = useReportSearch();
  const { entries, isCoreAlone, reload } = useHubEntries(store?.id);
  // Without a store there is nothing to count, and the result is 0.
  const pending = useLocalQuery(async (db) => (store ? countPendingSync(store.id, db) : 0), [store?.id], {
    also: ['sync_queue'],
  });

  // Empty both when nothing fits and while the entries are still unknown. The page therefore asks
  // for entries before it says that no report matches, and shows placeholders in the other case.
  const shown = entries?.filter(find.fits) ?? [];

  // Today's block gives way as soon as something is typed, so that the matches move up. A card
  // that is coming sits in an inert wrapper: it takes up its room but can be neither pressed nor
  // focused.
  return (
    <Page
      subtitle={store?.name}
      onBack={goBack}
      toolbar={<SearchField value={search} onChange={find.setSearch} placeholder="Search reports" />}
    >
      {!search && <Today />}
      <PendingSyncBanner count={pending.data} />
      {isCoreAlone && <CoreAloneNotice onTryAgain={reload} />}
      <ReportAreas reports={entries ?? []} search={find} />
      {!entries && <Placeholder of="cards" />}
      {entries && shown.length === 0 && <NoResults title="No reports match" onClear={find.clear} />}
      <div className={styles.grid}>
        {shown.map((entry) => (
          <div key={entry.id} className={styles.place} inert={entry.state === 'coming'}>
            <ReportCard entry={entry} />
          </div>
        ))}
      </div>
    </Page>
  );
}

/**
 * Needs the right to view sales, which the hub itself does not ask for. Without it the block is
 * simply absent, with no refusal shown.
 */
function Today() {
  const { storeId, canView, currency, money } = useTillReportGate('reports:view_sales');
  // The block has neither chart nor product list, so it asks for totals only.
  const today = useOutletSales(canView ? storeId : null, 'today', { totalsOnly: true });
  // Has to stay below both hooks, which must run on every render.
  if (!canView) return null;
  // The basket is left out when negative, the sign that there is no average; the home page prints
  // a dash for the same case.
  return (
    <LoadState of={today} skeleton={<Skeleton height={148} className={styles.coming} />}>
      {({ totalSales, basketCents, sums }) => (
        <section aria-label="Today" className={styles.hero}>
          <Text as="h2" variant="xs" weight="bold" uppercase>
            Sales with a payment today
          </Text>
          <p className={styles.figure}>
            <FittingMoney {...moneyFigure(totalSales, currency)} smallSign minScale={0.6} />
          </p>
          <div className={styles.pills}>
            <span>{counted(sums.ticketCount, 'ticket')}</span>
            {basketCents >= 0 && <span>{money(basketCents)} average basket</span>}
            <DaySumsLine sums={sums} money={money} />
          </div>
        </section>
      )}
    </LoadState>
  );
}

/**
 * A locked card looks different, with a lock for its icon and 'Locked' in place of its area, but
 * it keeps its title and description so the user can see what it would offer.
 */
function ReportCard({ entry }: { entry: TillHubEntry }) {
  const mode = useThemeStore((state) => state.mode);
  const { id, title, description, domain, href, lockReason } = entry;
  const isLocked = entry.state === 'locked';
  // The card can be pressed even when locked, as this is how the user learns the reason. A locked
  // entry always carries one, since the composer falls back on a general message.
  const open = () => (isLocked ? showPermissionDenied({ message: lockReason }) : router.push(href));
  // The cast is needed because React's style type does not know custom properties such as
  // --accent. The colour depends on the theme's mode, so the card redraws when that changes.
  return (
    <Card
      className={cx(styles.card, isLocked && styles.locked)}
      style={{ '--accent': getReportAccent(id, domain, mode) } as CSSProperties}
      onPress={open}
    >
      <span className={styles.tile}>
        <Icon name={isLocked ? 'lock-closed-outline' : entry.icon} />
      </span>
      <Text weight="bold">{title}</Text>
      <Text variant="sm" tone="muted">
        {description}
      </Text>
      <Text variant="xs" weight="semiBold" tone="muted" className={styles.foot}>
        {isLocked ? 'Locked' : domainLabel(domain)}
      </Text>
    </Card>
  );
}
