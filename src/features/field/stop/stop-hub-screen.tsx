/*
 * Runs the screen a rep works from during a visit. The outer component finds the open visit and
 * the van, and decides whether the hub, a loading state or the empty state is shown. The inner one
 * holds the state of a single visit: which form is open, and whether it is being asked to end.
 * Tiles and links go through the same action, which checks for a refusal, settles which visit the
 * work belongs to, and then opens a form here or leaves for the register. Forms report back when
 * they open and close, so that a reread does not swap the visit under a half-written form.
 */
import { Activity, type ReactNode, useEffect, useEffectEvent, useRef, useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { AccountPayment } from '#features/customers/account/account-payment.tsx';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { router, useRouteParams } from '#features/shell/navigation.tsx';
import { useTillCurrency } from '#features/till/use-till-currency.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { getCustomerById } from '#services/customers/customer-list.ts';
import { countVisitActivities } from '#services/field/activities/visit-activities.ts';
import type { AgentVisit } from '#services/field/agent-visit-service.ts';
import {
  FIELD_HUB_TITLES,
  FIELD_OPERATIONS_HREF,
  type FieldHubAction,
  fieldActionBeginHref,
  parseFieldHubAction,
} from '#services/field/field-links.ts';
import { consumeStillAtStopAsk } from '#services/field/stop/still-at-stop.ts';
import { sellAtVisit, visitOrUnfinished } from '#services/field/visits/cart-visit.ts';
import { FIELD_SELL_HUB_HREF, REGISTER_HREF } from '#services/navigation/paths.ts';
import type { FieldSellGate } from '#services/till/checkout/field-sell-gate.ts';
import {
  Banner,
  EmptyState,
  Icon,
  type IconName,
  LoadState,
  Page,
  Pressable,
  ScreenWrapper,
  showInfo,
  showSuccessToast,
  Text,
  useAction,
  useOnShown,
} from '#ui/index.ts';
import { FeedbackForm } from '../activities/feedback-form.tsx';
import { MerchandisingForm } from '../activities/merchandising-form.tsx';
import { StockCountForm } from '../activities/stock-count-form.tsx';
import { visitForAction } from '../gate/ensure-ready.ts';
import { useFieldIds } from '../gate/field-actor.ts';
import { CustomerShelfPhotos } from '../photos/recent-photos.tsx';
import { useMyVan } from '../use-my-van.ts';
import { ActionView } from './action-view.tsx';
import { EndOwnVisit, StillAtStopPrompt } from './end-own-visit.tsx';
import styles from './stop.module.css';
import { StopBrief } from './stop-brief.tsx';
import { StopTickets } from './stop-tickets.tsx';
import { StopTopBar } from './stop-top-bar.tsx';

/**
 * The fulfill action has no tile, because the hub shows the tickets themselves; its own view opens
 * only through an action such as a link's.
 */
const TILES: { action: FieldHubAction; icon: IconName }[] = [
  { action: 'van_sale', icon: 'truck-outline' },
  { action: 'take_order', icon: 'reader-outline' },
  { action: 'collect', icon: 'cash-outline' },
  { action: 'merchandising', icon: 'images-outline' },
  { action: 'stock_count', icon: 'cube-outline' },
  { action: 'feedback', icon: 'chatbubble-ellipses-outline' },
];

interface StopProps {
  visit: AgentVisit;
  gate: FieldSellGate;
  /** Of a form that is opened here, and null once it is closed. */
  onWriting(visitId: string | null): void;
}

function Stop({ visit, gate, onWriting }: StopProps) {
  const { id: visitId, store_id: storeId, customer_id: customerId, agent_user_id: agentUserId } = visit;
  const { can, loading } = usePermission();
  const { isOnline: online } = useNetworkStatus();
  const currency = useTillCurrency();
  // Null shows the hub. So does 'collect', which has no entry in views: the payment panel is
  // rendered next to the hub instead of replacing it.
  const [view, setView] = useState<FieldHubAction | null>(null);
  const [asking, setAsking] = useState<'still_here' | 'end' | null>(null);
  const customer = useLocalQuery((db) => getCustomerById(customerId, db), [customerId]).data;
  const activities = useLocalQuery((db) => countVisitActivities(visitId, db), [visitId]).data;
  /** The order that waits for its money, when Collect was opened from it. */
  const [firstSaleId, setFirstSaleId] = useState<string>();

  // Reports the visit along with the view, so the screen knows which visit to hold on to while the
  // form is open.
  function show(form: FieldHubAction) {
    setView(form);
    onWriting(visitId);
  }
  // Clears the sale as well, or a later Collect from the tile would still put the earlier order
  // first.
  function close() {
    setView(null);
    setFirstSaleId(undefined);
    onWriting(null);
  }
  // Comes from a ticket that was refused for lack of payment. It skips the checks in open, which
  // is why onCollect is handed out only when refusalOf('collect') is null.
  function collectFor(saleId: string) {
    setFirstSaleId(saleId);
    show('collect');
  }

  // Gives the message that blocks an action, or null when it may go on. Any gate message stops a
  // van sale, but an order is stopped only when the gate cannot book: with a message set and
  // canBook true, 'van_sale' is refused and 'take_order' is not.
  function refusalOf(action: FieldHubAction): string | null {
    if (action === 'collect') return can('payments', 'process') ? null : 'You need permission to take payment.';
    if (action === 'van_sale') return gate.message;
    return action === 'take_order' && !gate.canBook ? gate.message : null;
  }

  // A tile with a refusal is only marked aria-disabled and can still be pressed, so the check here
  // is what stops the action and tells the rep why.
  const open = useAction(async (action: FieldHubAction) => {
    const refusal = refusalOf(action);
    if (refusal) return showInfo('Not available', refusal);
    // May come back empty, and then nothing opens. Selling uses the visit returned here, which
    // need not be the one this screen was rendered with.
    const current = await visitForAction(visit, action);
    if (!current) return;
    if (action !== 'van_sale' && action !== 'take_order') return show(action);
    // Awaited before the push, so a failure leaves the rep on this screen instead of at a register
    // without the visit.
    await sellAtVisit(current, gate.locationId, action);
    router.push(REGISTER_HREF);
  });

  // A link's action is taken once: it leaves the address, or Back from the register would lead there again.
  const linked = parseFieldHubAction(useRouteParams().action);
  // An effect event sees the values of the latest render, so open and its refusal check are
  // current without being dependencies that would run the effect again.
  const followLink = useEffectEvent((action: FieldHubAction) => {
    router.replace(FIELD_SELL_HUB_HREF);
    void open.run(action);
  });
  // Waits for the permissions to load, because refusalOf reads them and the link is followed only
  // once.
  useEffect(() => {
    if (linked && !loading) followLink(linked);
  }, [linked, loading]);
  // Asked each time the screen is shown; the answer is consumed by reading it, so one ask opens
  // one prompt.
  useOnShown(() => {
    if (consumeStillAtStopAsk()) setAsking('still_here');
  });

  function onSaved() {
    showSuccessToast('Saved to this visit');
    close();
  }
  const form = { storeId, visitId, agentUserId, online, onSaved, onCancel: close };
  // Left undefined without the payment permission; a ticket then reports why it was not delivered
  // and does not offer to collect.
  const onCollect = refusalOf('collect') ? undefined : collectFor;
  const tickets = { visit, gate, online, currency, onCollect };

  // Every form gets the same close as its way out, so saving and cancelling both release the visit
  // through onWriting(null).
  const views: Partial<Record<FieldHubAction, ReactNode>> = {
    merchandising: <MerchandisingForm {...form} />,
    stock_count: <StockCountForm {...form} />,
    feedback: <FeedbackForm {...form} currencyCode={currency} />,
    fulfill: (
      <ActionView title={FIELD_HUB_TITLES.fulfill} onBack={close}>
        <StopTickets {...tickets} />
      </ActionView>
    ),
  };

  return (
    <ScreenWrapper>
      <StopTopBar visit={visit} online={online} onEnd={() => setAsking('end')} />
      {visit.status !== 'active' && (
        <Banner tone="warning">This visit was ended for you. Save what you are writing here today.</Banner>
      )}
      {(view && views[view]) ?? (
        <ScreenWrapper scrollable className={styles.view}>
          <div className={styles.hub}>
            <div className={styles.tickets}>
              <StopTickets {...tickets} emptyClassName="wide-only" />
            </div>
            <div className={styles.work}>
              {gate.message && <Banner tone="warning">{gate.message}</Banner>}
              <div className={styles.tiles}>
                {TILES.map(({ action, icon }) => (
                  <Pressable
                    key={action}
                    className={styles.tile}
                    aria-disabled={refusalOf(action) !== null}
                    onPress={() => open.run(action)}
                  >
                    <Icon name={icon} size={24} />
                    {FIELD_HUB_TITLES[action]}
                  </Pressable>
                ))}
              </div>
              {Boolean(activities) && (
                <Text as="p" variant="sm" tone="muted">
                  {activities} {activities === 1 ? 'activity' : 'activities'} recorded at this visit
                </Text>
              )}
              <StopBrief storeId={storeId} customerId={customerId} currency={currency} />
              <CustomerShelfPhotos customerId={customerId} />
            </div>
          </div>
        </ScreenWrapper>
      )}
      {view === 'collect' && customer && (
        <AccountPayment
          profile={{ customer, viewerId: agentUserId }}
          currencyCode={currency}
          visitId={visitId}
          firstSaleId={firstSaleId}
          returnToHub
          onClose={close}
        />
      )}
      <StillAtStopPrompt
        visible={asking === 'still_here'}
        onContinue={() => setAsking(null)}
        onEndVisit={() => setAsking('end')}
      />
      {asking === 'end' && (
        <EndOwnVisit
          visit={visit}
          currency={currency}
          onCancel={() => setAsking(null)}
          onEnded={() => {
            setAsking(null);
            router.replace(FIELD_OPERATIONS_HREF);
          }}
        />
      )}
    </ScreenWrapper>
  );
}

export function StopHubScreen() {
  const { storeId, userId } = useFieldIds();
  const action = parseFieldHubAction(useRouteParams().action);
  const van = useMyVan();
  // The screen stays mounted while the rep moves on: what it read at the last shop is not shown at this one.
  const [showing, setShowing] = useState<object | null>(null);
  // Each showing stores a new object. Its identity is a dependency of the query below, so the
  // visit is read again even when the store and the user are the same. Leaving sets null, which
  // hides the old content at once.
  useOnShown(() => {
    setShowing({});
    return () => setShowing(null);
  });
  // Id of the visit whose form is open, or null. As a ref it can change without a render, and the
  // query reads its value at the time it runs.
  const writingAt = useRef<string>(null);
  const open = useLocalQuery(
    async (db) => {
      const visit = await visitOrUnfinished(storeId, userId, writingAt.current, db);
      // If another visit comes back, the form belonged to one that is no longer shown, so the hold
      // on it is let go.
      if (visit?.id !== writingAt.current) writingAt.current = null;
      return visit;
    },
    [storeId, userId, showing],
  );
  // Opening a form only records the visit. Closing it rereads, because the visit may have been
  // kept just for that form and a different one, or none, may apply now.
  function setWriting(visitId: string | null) {
    writingAt.current = visitId;
    if (!visitId) open.reload();
  }
  // False while away and during each reread, so nothing from an earlier read counts as current.
  const isFresh = showing !== null && !open.loading;

  if (open.data && van.data) {
    // Hidden, not unmounted, so the text in an open form outlives a reread. The key does the
    // opposite for another visit: a new id mounts a new Stop with no view, sale or question
    // carried over.
    return (
      <Activity mode={isFresh ? 'visible' : 'hidden'}>
        <Stop key={open.data.id} visit={open.data} gate={van.data.gate} onWriting={setWriting} />
      </Activity>
    );
  }
  // With a visit but no van yet, the van's own loading or error state is shown. Without a visit,
  // data is held back until the read is fresh, so an old result cannot claim that no visit is
  // open.
  return (
    <Page>
      <LoadState<unknown> of={open.data ? van : { ...open, data: isFresh ? open.data : undefined }}>
        {() => (
          <EmptyState
            icon="location-outline"
            title="No visit is open"
            actionLabel="Pick a customer"
            onAction={() => router.replace(fieldActionBeginHref({ action }))}
          />
        )}
      </LoadState>
    </Page>
  );
}
