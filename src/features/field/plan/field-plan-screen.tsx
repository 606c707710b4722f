/*
 * Puts the editors of a field plan in tabs beside cards that report on the field. The screen owns
 * the selected tab, the month and the tracker of unsaved changes, and hands them down; the editors
 * load and save their own data. Changes of tab or month go through the tracker's leave, since both
 * replace the form being edited. Refreshing covers the three plan queries and the recruiting
 * counts.
 */
import { useState } from 'react';
import { LinkChips } from '#features/shared/link-chips.tsx';
import { refreshQueries, useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useSafeBackHandler } from '#features/shell/navigation.tsx';
import { formatBusinessMonth } from '#lib/calendar/index.ts';
import { monthKeyOf } from '#lib/trade/field/calendar.ts';
import { isB2BStoreTargetEnabled } from '#lib/trade/people/store-targets.ts';
import { focusProductsQuery, planRouteQuery, planTargetsQuery, recruitingQuery } from '#services/field/queries.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { Banner, OfflineNotice, Page, Stack, Tabs } from '#ui/index.ts';
import { useFieldIds } from '../gate/field-actor.ts';
import { useOversightLinks } from '../oversight/oversight-links.tsx';
import { TodayRosterCard } from '../oversight/today-roster-panel.tsx';
import { StoreMerchandisingGalleryPanel } from '../photos/recent-photos.tsx';
import { FieldPlanFocusProducts } from './focus-products.tsx';
import styles from './plan.module.css';
import { FieldPlanRecruitingCard, StoreVisitCollectionsCard } from './plan-cards.tsx';
import { useUnsaved } from './plan-parts.tsx';
import { RouteTargets } from './route-targets.tsx';
import { TeamTargets } from './team-targets.tsx';

const FIELD_PLAN_TABS = [
  { id: 'targets', label: 'Team targets' },
  { id: 'products', label: 'Product targets' },
  { id: 'routes', label: 'Route targets' },
] as const;

/**
 * Derived from the list, so a new tab needs an entry there and a branch in the render below.
 */
type Tab = (typeof FIELD_PLAN_TABS)[number]['id'];

const FIELD_PLAN_OFFLINE_COPY = 'Field Activities is saved on the server, so connect before editing.';

export function FieldPlanScreen() {
  const { storeId } = useFieldIds();
  const goBack = useSafeBackHandler();
  const links = useOversightLinks();
  // One tracker serves all three editors, as only one of them is mounted at a time.
  const unsaved = useUnsaved();
  const [tab, setTab] = useState<Tab>('targets');
  // The initialiser runs on first mount only, so the month stays put if the screen is left open
  // past the end of a month.
  const [month, setMonth] = useState(() => monthKeyOf());
  // Follows the same month as the targets, so stepping the month in an editor also moves the
  // recruiting card.
  const recruiting = useCloudQuery(recruitingQuery, { storeId, month });
  const outlet = useAuthStore((state) => state.selectedStore);
  // Route targets get only this part, without a month; the other two tabs get the monthly props
  // below.
  const editor = { storeId, unsaved };
  // The new month is handed to leave as a callback instead of being set directly, so the tracker
  // decides whether and when the step happens.
  const monthly = { ...editor, month, onMonth: (next: string) => unsaved.leave(() => setMonth(next)) };

  // The editor column is keyed by store, so switching outlets mounts its forms anew and no
  // half-edited plan carries over to another store. Tab and month live above that key and survive
  // the switch.
  return (
    <Page
      eyebrow={outlet?.name}
      subtitle="What the Sales Reps aim for, and where they call."
      onBack={goBack}
      onRefresh={() => refreshQueries(planTargetsQuery, focusProductsQuery, planRouteQuery, recruitingQuery)}
    >
      <LinkChips label="Other field pages" links={links} />
      <OfflineNotice>{FIELD_PLAN_OFFLINE_COPY}</OfflineNotice>
      {outlet && !isB2BStoreTargetEnabled(outlet.target) && (
        <Banner tone="warning">
          Sales Reps run only at outlets that sell to companies alone. A plan made here reaches nobody.
        </Banner>
      )}
      <div className={styles.columns}>
        <Stack key={storeId} gap="md">
          <Tabs<Tab>
            label="Plan"
            options={FIELD_PLAN_TABS}
            value={tab}
            onChange={(next) => unsaved.leave(() => setTab(next))}
          />
          {tab === 'targets' && <TeamTargets {...monthly} />}
          {tab === 'products' && <FieldPlanFocusProducts {...monthly} />}
          {tab === 'routes' && <RouteTargets {...editor} />}
        </Stack>
        {/* What grows as the day goes on stands last, so that it pushes no button away. */}
        <Stack gap="lg">
          <StoreVisitCollectionsCard />
          <StoreMerchandisingGalleryPanel />
          <TodayRosterCard />
          <FieldPlanRecruitingCard month={formatBusinessMonth(month)} metric={recruiting.data ?? null} />
        </Stack>
      </div>
    </Page>
  );
}
