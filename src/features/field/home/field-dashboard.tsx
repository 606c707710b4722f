/*
 * Lays out the rep's home around one shop in focus, with the round, the book, the day's figures,
 * debts and goals around it. A local read builds the snapshot, its candidate shops are ranked with
 * the rep's location, and the shop in focus is worked out from them at each render. Choosing from
 * a list or leafing through the card stores a pick that overrides this for a while. Beginning and
 * resuming visits is left to the parent, through callbacks.
 */
import { type ReactNode, useRef, useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { OutletDebtorsScreen } from '#features/customers/collections/debtors-screen.tsx';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useToday } from '#features/shared/use-today.ts';
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import type { Coordinates } from '#platform/capabilities/location.ts';
import { router } from '#platform/navigation.ts';
import type { FieldHomePreset } from '#services/field/home/copy.ts';
import { rankNextStop } from '#services/field/home/next-stop.ts';
import type { NextStopShop, RouteStop } from '#services/field/home/route.ts';
import { buildFieldHome, EMPTY_FIELD_HOME } from '#services/field/home/snapshot.ts';
import {
  Banner,
  Button,
  EmptyState,
  LoadState,
  ScreenWrapper,
  ScrollArea,
  Skeleton,
  useMinPageWidth,
  useModalDismissControls,
  useResponsive,
} from '#ui/index.ts';
import { FieldMenuButton } from '../field-menu-button.tsx';
import { CustomerSections } from './customer-sections.tsx';
import styles from './field-dashboard.module.css';
import { GoalSections } from './goal-sections.tsx';
import { NextStopHeroCard, type OpenVisit } from './next-stop-hero.tsx';
import { BookList, RouteList } from './round-list.tsx';
import { FieldHomeTodayStats } from './today-stats.tsx';
import { useFieldHomeMyCustomers, useFieldRepOutstanding } from './use-rep-customers.ts';

const WIDE_STATS_FROM = 1100;
/**
 * Caps the book list; shops beyond it are still reached by leafing through the card.
 */
const BOOK_ROWS = 5;

interface DashboardProps {
  storeId: string;
  userId: string;
  readAll?: boolean;
  fix: Coordinates | null;
  /** The rep's own. */
  activeVisit: OpenVisit | null;
  dutyBar: ReactNode;
  /** The rep can start the day, and has yet to. */
  dayToStart?: boolean;
  beginning?: boolean;
  /**
   * Left out, it counts as true where the card is drawn.
   */
  canBegin?: boolean;
  onBeginVisit(customerId: string): void;
  onResumeVisit(): void;
  onRefresh?(): unknown;
}

const openCustomer = (id: string) => router.push({ pathname: '/customer/[id]', params: { id } });

/**
 * Counts from one for the reader: a shop at index 2 of 8 stops gives "Stop 3 of 8", with " · Done"
 * added once that stop is done. A shop that is not on the round has no place to tell and gets the
 * plain label.
 */
function stopLabelOf(shop: NextStopShop, stops: RouteStop[]): string {
  const place = stops.findIndex((stop) => stop.customerId === shop.customerId);
  if (place < 0) return 'Next stop';
  return `Stop ${place + 1} of ${stops.length}${stops[place]?.status === 'done' ? ' · Done' : ''}`;
}

/** Keyed, so that nothing of one rep or outlet is shown to the next. */
export const FieldAgentDemoDashboard = (props: DashboardProps) => (
  <Dashboard key={`${props.storeId}:${props.userId}`} {...props} />
);

function Dashboard(props: DashboardProps) {
  const { storeId, userId, readAll, fix, activeVisit, onResumeVisit } = props;
  const currency = useTillCurrency();
  const { role, loading: rightsLoading } = usePermission(storeId);
  const { isMobile } = useResponsive();
  const wide = useMinPageWidth(WIDE_STATS_FROM);
  const today = useToday();
  // Kept here and not in the customer sections, because the snapshot is read for this preset alone
  // and read again when it changes.
  const [preset, setPreset] = useState<FieldHomePreset>('thisWeek');
  // Whose figures these are depends on the rights: read before those are known, they would have to be read again.
  const read = useLocalQuery(
    async (db) =>
      rightsLoading ? undefined : buildFieldHome({ storeId, agentUserId: userId, readAll, presets: [preset] }, db),
    [readAll, rightsLoading, today, preset],
  );
  // While the rights load, the read gives undefined and may already have ended; without this the
  // page would look finished with no data.
  const snapshot = { ...read, loading: read.loading || rightsLoading };
  const dues = useFieldRepOutstanding(storeId, userId);
  const myCustomers = useFieldHomeMyCustomers({ storeId, userId });
  const panel = useRef<HTMLDivElement>(null);
  const [showsDebtors, setShowsDebtors] = useState(false);
  // Called before the early return below, as hooks must be, and put in force by `visible`.
  useModalDismissControls({ visible: showsDebtors, onDismiss: () => setShowsDebtors(false) });

  // The empty home spares the code below its null checks. Where "not read yet" must differ from
  // "nothing there", `snapshot.data` is tested instead.
  const home = snapshot.data ?? EMPTY_FIELD_HOME;
  const { stops } = home.route;
  const { shops, source } = rankNextStop({ candidates: home.nextStop.shops, source: home.nextStop.source, fix });

  // A shop picked by hand holds until a visit begins or ends; then the round leads again.
  const moment = `${home.today.visitsToday}:${activeVisit?.customerId}`;
  const [picked, setPicked] = useState<{ customerId?: string; moment: string }>();
  const shopOf = (id?: string | null) => shops.find((shop) => shop.customerId === id);
  // The first that is found wins: the pick, the shop being visited, the round's current stop, the
  // first shop not visited today, then the first of all. Each id is looked up in `shops`, so one
  // that is not there falls through to the next rule. With no shops the result is undefined, and
  // the panel shows its empty state or a skeleton.
  const shop =
    (picked?.moment === moment ? shopOf(picked.customerId) : undefined) ??
    shopOf(activeVisit?.customerId) ??
    shopOf(stops.find((stop) => stop.status === 'current')?.customerId) ??
    shops.find((shop) => shop.lastVisitLabel !== 'Today') ??
    shops[0];
  // Set when the shop in focus is the one being visited. If the rep has leafed to another, it is
  // undefined, and a banner offers the way back to the visit.
  const visitHere = activeVisit && activeVisit.customerId === shop?.customerId ? activeVisit : undefined;

  // A stop on the round may be missing from the ranked shops. The card cannot show it, so the
  // customer's page opens instead.
  function choose(customerId: string) {
    if (!shopOf(customerId)) return openCustomer(customerId);
    setPicked({ customerId, moment });
    panel.current?.scrollIntoView({ block: 'start' });
  }

  // Wraps at both ends. With 4 shops, a step of 1 from index 3 gives 4 % 4 = 0, the first; a step
  // of -1 from index 0 gives -1, which `at` reads as the last. The card receives this just when
  // there is more than one shop, so the division is not by zero.
  function leaf(step: number) {
    const next = shops.at(((shop ? shops.indexOf(shop) : 0) + step) % shops.length);
    setPicked({ customerId: next?.customerId, moment });
  }

  // Returns what the parent's refresh returns; the two reloads here start first but are not part
  // of that result.
  function refresh() {
    snapshot.reload();
    dues.reload();
    return props.onRefresh?.();
  }

  // Stands after the hooks, so their order holds. This component stays mounted under the debtors
  // screen, so the pick and the preset are still there on return.
  if (showsDebtors) {
    return (
      <OutletDebtorsScreen
        storeId={storeId}
        role={role}
        currencyCode={currency}
        viewerUserId={userId}
        onDismiss={() => setShowsDebtors(false)}
        onSelectCustomer={openCustomer}
      />
    );
  }

  // Made once because its place varies: above the round on wider screens, below the lists on a
  // phone.
  const stats = (
    <FieldHomeTodayStats
      today={home.today}
      sparkline={home.sparkline}
      routeStops={stops}
      currencyCode={currency}
      wide={wide}
      customerBook={myCustomers.visible ? myCustomers : undefined}
    />
  );

  // Pulling to refresh belongs to the outer scroll area on a phone and to the inner one elsewhere,
  // so one gesture does not refresh twice. The panel with the card stands outside `LoadState`, so
  // it can show as soon as the snapshot is there, while the sections also wait for the debts.
  // Their data is passed as undefined until then. An open visit elsewhere, or a day yet to start,
  // makes the card wait.
  return (
    <ScreenWrapper>
      <ScrollArea className={styles.frame} onRefresh={isMobile ? refresh : undefined}>
        <div className={styles.head}>
          <FieldMenuButton />
          {props.dutyBar}
        </div>
        <div ref={panel} className={styles.panel}>
          {activeVisit && snapshot.data && !visitHere && (
            <Banner action={<Button title="Resume visit" onPress={onResumeVisit} />}>
              You are at {activeVisit.customerName || 'a shop'}.
            </Banner>
          )}
          {shop ? (
            <NextStopHeroCard
              shop={shop}
              currency={currency}
              fix={fix}
              onResumeVisit={onResumeVisit}
              stopLabel={visitHere ? 'On a visit' : stopLabelOf(shop, stops)}
              visit={visitHere}
              canBegin={props.canBegin ?? true}
              beginning={props.beginning}
              waits={!!activeVisit || props.dayToStart}
              onBeginVisit={props.onBeginVisit}
              onLeaf={shops.length > 1 ? leaf : undefined}
            />
          ) : snapshot.data ? (
            <EmptyState icon="storefront-outline" title="No shops in your book yet">
              <Button
                size="sm"
                variant={props.dayToStart ? 'secondary' : 'primary'}
                title="Find a customer"
                onPress={() => router.push('/customers')}
              />
            </EmptyState>
          ) : (
            snapshot.loading && <Skeleton height={200} />
          )}
        </div>
        <ScrollArea className={styles.day} onRefresh={isMobile ? undefined : refresh}>
          <div className={styles.sections}>
            {/* The debts stand above other sections, so all wait for them; the device knows them soon. */}
            <LoadState of={{ ...snapshot, data: dues.loading ? undefined : snapshot.data }} shape="figures list">
              {() => (
                <>
                  {!isMobile && stats}
                  {stops.length > 0 && (
                    <RouteList
                      {...home.route}
                      visiting={activeVisit?.customerId}
                      currency={currency}
                      onChoose={choose}
                    />
                  )}
                  {source === 'book' && shops.length > 0 && (
                    <BookList shops={shops.slice(0, BOOK_ROWS)} currency={currency} onChoose={choose} />
                  )}
                  {isMobile && stats}
                  <CustomerSections
                    storeId={storeId}
                    home={home}
                    loading={snapshot.loading}
                    preset={preset}
                    onPreset={setPreset}
                    dues={dues}
                    currency={currency}
                    onOpenCustomer={openCustomer}
                    onOpenDebtors={() => setShowsDebtors(true)}
                  />
                  <GoalSections home={home} currency={currency} />
                </>
              )}
            </LoadState>
          </div>
        </ScrollArea>
      </ScrollArea>
    </ScreenWrapper>
  );
}
