/*
 * Shows the shelf photos the user may see, for a date preset and, when the route carries a
 * customerId, for one customer. The preset becomes a date range in the store's timezone, which
 * drives a query on the local database; the search text then narrows the loaded tiles in memory. A
 * user whose known scope is 'none' gets a notice and is sent to another screen instead.
 */
import { useEffect, useEffectEvent, useState } from 'react';
import type { QuickDateId } from '#features/reports/frame/date-presets.ts';
import { DatePresets } from '#features/reports/frame/report-controls.tsx';
import { ReportScreenLayout } from '#features/reports/frame/report-screen-layout.tsx';
import { besidesReports, REPORTS_HUB, useTillDatePreset } from '#features/reports/use-till-report-gate.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useStoreTimezone } from '#features/shared/use-store-timezone.ts';
import { router, useRouteParams, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { counted } from '#lib/quantity.ts';
import { firstText } from '#lib/values.ts';
import { showPermissionDenied } from '#services/auth/permissions/permission-notice.ts';
import { FIELD_ACTIVITY_REPORT_COPY as COPY, type ShelfPhotoTile } from '#services/field/reports/activity-rows.ts';
import { loadShelfPhotos } from '#services/field/reports/shelf-photos.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { EmptyState, LoadState, MetaTitle, NoResults, Stack, Text } from '#ui/index.ts';
import { MerchandisingPhotoGrid } from './photo-grid.tsx';
import { filterShelfPhotosBySearch, SHELF_PHOTOS_EMPTY_COPY, SHELF_PHOTOS_EMPTY_HINT } from './photo-labels.ts';
import { usePhotoViewer } from './use-photo-viewer.ts';

const DENIED = 'Shelf photos are on Field Activities and reports for managers, or My reports for Sales Reps.';

export function FieldMerchandisingGalleryScreen() {
  // isKnown is false while permissions are loading or unresolved, or without a user id. Until then
  // the scope is provisional.
  const { storeId, viewer, key, isKnown, can } = usePhotoViewer();
  const merchantId = useAuthStore((auth) => auth.selectedStore?.merchant_id ?? null);
  const customerId = firstText(useRouteParams().customerId);
  const onBack = useSafeBackHandler(REPORTS_HUB);
  const [preset, setPreset] = useState<QuickDateId>('thisMonth');
  const [search, setSearch] = useState('');
  const { start: fromDate, end: toDate } = useTillDatePreset(useStoreTimezone(storeId), preset);
  // The key stands for store, user and scope as one string, so the query depends on their values
  // and not on the identity of the viewer object. The search is left out, as typing needs no new
  // load.
  const photos = useLocalQuery(
    (db) => loadShelfPhotos({ storeId, viewer, customerId, fromDate, toDate }, merchantId, db),
    [key, customerId, fromDate, toDate, merchantId],
  );

  // Without the isKnown test, a user whose permissions are still loading could be sent away from a
  // screen they may open.
  const isDenied = isKnown && viewer.scope === 'none';
  // As an effect event it reads the latest permissions, yet is no dependency of the effect below.
  // So a new `can` function does not repeat the notice; only a change of isDenied runs the effect
  // again. The route is replaced, so going back does not return to the refused screen.
  const leave = useEffectEvent(() => {
    showPermissionDenied({ message: DENIED });
    router.replace(besidesReports(can));
  });
  useEffect(() => {
    if (isDenied) leave();
  }, [isDenied]);
  // This return must stay below the hooks, which have to run in the same order on each render.
  if (isDenied) return null;

  // The count is of the tiles left after the search, before the grid's own chips narrow them.
  // Clearing resets the search and leaves the date preset as it is.
  function gallery(all: ShelfPhotoTile[]) {
    const tiles = filterShelfPhotosBySearch(all, search);
    return (
      <Stack gap="md">
        <div>
          <MetaTitle>{counted(tiles.length, 'photo').toUpperCase()}</MetaTitle>
          <Text as="p" variant="sm" tone="muted" className="wide-only">
            {COPY.tableHint}
          </Text>
        </div>
        {tiles.length > 0 ? (
          <MerchandisingPhotoGrid tiles={tiles} />
        ) : (
          <NoResults description="Try clearing filters or another search term." onClear={() => setSearch('')} />
        )}
      </Stack>
    );
  }

  return (
    <ReportScreenLayout
      subtitle={viewer.scope === 'own' ? COPY.ownGallerySubtitle : COPY.gallerySubtitle}
      showBackButton
      onBack={onBack}
      searchQuery={search}
      onSearchChange={setSearch}
      searchPlaceholder="Search stop or Sales Rep…"
      toolbar={<DatePresets selectedId={preset} onSelect={setPreset} />}
      loading={!isKnown || photos.loading}
      loadingLabel="Opening shelf photos…"
      scrollable
    >
      <LoadState
        shape="cards"
        of={photos}
        empty={
          <EmptyState icon="images-outline" title={SHELF_PHOTOS_EMPTY_COPY} description={SHELF_PHOTOS_EMPTY_HINT} />
        }
      >
        {gallery}
      </LoadState>
    </ReportScreenLayout>
  );
}
