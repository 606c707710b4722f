/*
 * Lists the reports a merchant can open, with a search, grouped by domain below the favorites and
 * the recently opened. The entries come from a catalog read, which may be answered from a cache.
 * When that read is cut off, the reports of the selected store that work on the device are put on
 * top. The search narrows both lists, and opening a catalog entry notes it as recent before the
 * route changes.
 */
import type { ReactNode } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { MerchantPage } from '#features/merchant/kit/merchant-page.tsx';
import { useActiveMerchantId } from '#features/merchant/use-active-merchant.ts';
import { useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { router } from '#features/shell/navigation.tsx';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { SERVERS_UNAVAILABLE_MESSAGE } from '#services/cloud/api-error.ts';
import { merchantReportCatalogQuery } from '#services/reports/library/queries.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { getDomainColor } from '#ui/charts/index.ts';
import {
  Banner,
  Card,
  EmptyState,
  Icon,
  IconButton,
  ListRow,
  LoadState,
  MetaTitle,
  NoResults,
  OfflineNotice,
  SearchField,
  Stack,
  StatusBadge,
  Text,
  useResponsive,
  useThemeStore,
} from '#ui/index.ts';
import { composeTillHubEntries, domainLabel } from '../hub/hub-entries.ts';
import { ReportAreas, useReportSearch } from '../report-search.tsx';
import styles from './library.module.css';
import { type LibraryEntry, libraryEntries } from './library-entries.ts';
import { staleCatalogMessage } from './library-frame.tsx';
import { useMerchantReportLibraryPrefs } from './use-library-prefs.ts';

/**
 * Applied after favorites are taken out, so a starred report does not use up one of these places.
 */
const RECENT_SHOWN = 3;

export function MerchantReportsIndexScreen() {
  const { merchantId, loading } = useActiveMerchantId();
  const store = useAuthStore((state) => state.selectedStore);
  const prefs = useMerchantReportLibraryPrefs(
    merchantId,
    useAuthStore((state) => state.user?.id),
  );
  const { can } = usePermission();
  const { isOnline } = useNetworkStatus();
  const read = useCloudQuery(merchantReportCatalogQuery, merchantId ? { merchantId } : null);
  // `find` keeps what is left of the search, among it `setSearch` and `clear`, and is handed on
  // whole to the report areas.
  const { search, fits, ...find } = useReportSearch();

  const catalog = read.data;
  // Any one of the three is enough, so a catalog from the cache counts as cut off even when the
  // device is online and the read gave no error.
  const isCutOff = !isOnline || read.error !== null || catalog?.source === 'cache';
  const cutOffHint = catalog ? staleCatalogMessage(catalog.cached_at) : 'Reports across outlets need a connection.';
  const entries = catalog ? libraryEntries(catalog, can) : [];
  // Needs both a cut-off and a selected store. The null reason is what keeps these entries
  // unlocked in `Group`, whatever reason they came with.
  const core = (isCutOff && store ? composeTillHubEntries(null, can) : []).map(
    (entry): LibraryEntry => ({ ...entry, availabilityText: 'On this device', unavailableReason: null }),
  );

  const shown = entries.filter(fits);
  // Walks the ids and not the entries, so the stored order is kept and an id that the catalog
  // lacks drops out: `b, x, a` gives `b, a` if there is no `x`. During a search it gives nothing,
  // so a match is listed only under its domain.
  const withIds = (ids: string[]) => (search ? [] : ids.flatMap((id) => shown.filter((entry) => entry.id === id)));
  const recent = withIds(prefs.recent.map(({ id }) => id).filter((id) => !prefs.favorites.includes(id)));
  // A favorite or recent report is listed again under its domain. Domains follow the order in
  // which they first occur among the shown entries, and the spread map gives the same pairs of
  // title and entries as the two groups above. Groups may be empty here, as `Group` then draws
  // nothing.
  const groups: [string, LibraryEntry[]][] = [
    ['Favorites', withIds(prefs.favorites)],
    ['Recently opened', recent.slice(0, RECENT_SHOWN)],
    ...Map.groupBy(shown, (entry) => domainLabel(entry.domain)),
  ];

  // Used for catalog entries only; the core reports go straight to the route and leave the recent
  // list as it is.
  function open({ id, href }: LibraryEntry) {
    prefs.markRecent(id);
    router.push(href);
  }

  // Disabled until `prefs.ready`, so that no toggle is made before the preferences can take it.
  function star({ id, title }: LibraryEntry) {
    const isFavorite = prefs.favorites.includes(id);
    return (
      <IconButton
        icon={isFavorite ? 'star' : 'star-outline'}
        label={isFavorite ? `Remove ${title} from favorites` : `Add ${title} to favorites`}
        pressed={isFavorite}
        disabled={!prefs.ready}
        onPress={() => prefs.toggleFavorite(id)}
      />
    );
  }

  // Once there is a catalog, error and network need are blanked for `LoadState`, so that the list
  // stays on screen and the notice or banner above tells of the trouble. Without a catalog they
  // pass through, and `LoadState` has to report them itself. The notice is for a device that is
  // offline and the banner for one that is online, so the two do not show together.
  return (
    <MerchantPage
      subtitle="Figures across the business's outlets"
      toolbar={<SearchField value={search} onChange={find.setSearch} placeholder="Search reports" />}
      onRefresh={read.reload}
    >
      {isCutOff && catalog !== undefined && (
        <>
          <OfflineNotice when={!isOnline}>{cutOffHint}</OfflineNotice>
          {isOnline && <Banner tone="danger">{`${SERVERS_UNAVAILABLE_MESSAGE} ${cutOffHint}`}</Banner>}
        </>
      )}
      {core.length > 0 && (
        <Text as="p" tone="muted">
          The core reports of {store?.name} work from this device.
        </Text>
      )}
      <Group title="Core reports" entries={core.filter(fits)} onOpen={({ href }) => router.push(href)} />
      {!merchantId && !loading ? (
        <EmptyState icon="bar-chart-outline" title="No business to report on yet" />
      ) : (
        <LoadState of={{ ...read, ...(catalog !== undefined && { error: null, needsNetwork: false }) }}>
          {() =>
            catalog && (
              <>
                <ReportAreas reports={entries} search={find} />
                {shown.length === 0 && <NoResults title="No reports match" onClear={find.clear} />}
                {groups.map(([title, own]) => (
                  <Group key={title} title={title} entries={own} onOpen={open} star={star} />
                ))}
              </>
            )
          }
        </LoadState>
      )}
    </MerchantPage>
  );
}

interface GroupProps {
  title: string;
  entries: LibraryEntry[];
  onOpen(entry: LibraryEntry): void;
  /**
   * Left out for the core reports, whose rows then have no star.
   */
  star?(entry: LibraryEntry): ReactNode;
}

function Group({ title, entries, onOpen, star }: GroupProps) {
  const { isMobile } = useResponsive();
  const mode = useThemeStore((state) => state.mode);
  // Must stay below the hooks, which React needs to run in the same order on every render, also
  // when a search empties the group.
  if (entries.length === 0) return null;

  function row(entry: LibraryEntry) {
    const { unavailableReason: reason, availabilityText } = entry;
    // Built once and placed by width: under the text on a phone, in the middle of the row
    // otherwise.
    const reach = reason ? (
      <StatusBadge label={availabilityText} tone="warning" icon="information-circle-outline" />
    ) : (
      <Text variant="sm" tone="muted">
        {availabilityText}
      </Text>
    );
    // A reason locks the row: it is muted, shows a lock and has no `onPress`. The reason also ends
    // the subtitle, and without one the filter keeps a stray separator from being added.
    return (
      <ListRow
        key={entry.id}
        variant="inset"
        muted={reason !== null}
        leading={
          <span className={styles.tile} style={{ color: reason ? undefined : getDomainColor(entry.domain, mode) }}>
            <Icon name={reason ? 'lock-closed-outline' : entry.icon} />
          </span>
        }
        title={entry.title}
        subtitle={[entry.description, reason].filter(Boolean).join('. ')}
        detail={isMobile && reach}
        middle={!isMobile && reach}
        trailing={
          <>
            {star?.(entry)}
            {!isMobile && <Icon name={reason ? 'lock-closed-outline' : 'chevron-forward'} size={18} />}
          </>
        }
        accessibilityLabel={`${entry.title}. ${reason ?? availabilityText}`}
        onPress={reason ? undefined : () => onOpen(entry)}
      />
    );
  }

  return (
    <Stack role="group" aria-label={title} gap="sm">
      <MetaTitle>{title}</MetaTitle>
      <Card padded={false} className={styles.entries}>
        {entries.map(row)}
      </Card>
    </Stack>
  );
}
