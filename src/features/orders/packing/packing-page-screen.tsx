/*
 * Shows the packing page that the route's id points to, or a loading or not-found state when the
 * queue has none for it. The queue hook supplies both the page and the actions on it, and the
 * detail body gets them together with callbacks for going back, switching page and moving on after
 * completion.
 */
import { router, useRoute, useRouteParams, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { useAddress } from '#platform/navigation.ts';
import { Button, LoadState, Obstacle, Page, Row, Spinner } from '#ui/index.ts';
import { DetailScreen } from '../queue-frame.tsx';
import { useFulfilmentModeRouteGuard } from '../use-fulfillment-mode.ts';
import { PackingDetailBody } from './packing-detail-body.tsx';
import { usePackingQueue } from './use-packing-queue.ts';

/**
 * Replaces the address instead of adding one, so that going back does not lead through the pages
 * packed before.
 */
const showPage = (id: string) => router.replace({ pathname: '/packing/[id]', params: { id } });

export function PackingPageScreen() {
  useFulfilmentModeRouteGuard();
  const queue = usePackingQueue();
  const page = queue.getPageById(useRouteParams().id ?? null);
  const goBack = useSafeBackHandler('/packing-list-report');
  const { pathname } = useRoute();
  // A null id means that no page is left to do, and the packer goes back. The pathname compared
  // against is the one from the render that made this function, while the store gives the address
  // of this moment.
  function goOn(nextId: string | null): void {
    // Packing takes a moment, and the packer may have gone elsewhere meanwhile.
    if (useAddress.getState().pathname !== pathname) return;
    if (nextId) showPage(nextId);
    else goBack();
  }

  // The key gives each page a fresh body, so state kept inside it does not carry over to the next
  // page.
  if (page) {
    return (
      <DetailScreen>
        <PackingDetailBody
          key={page.id}
          page={page}
          queue={queue}
          onDismiss={goBack}
          onNavigatePage={showPage}
          onCompleted={goOn}
        />
      </DetailScreen>
    );
  }
  const waiting = (
    <Row gap="sm" justify="center" padding="lg">
      <Spinner /> Loading packing list…
    </Row>
  );
  return (
    <Page onBack={goBack}>
      <LoadState of={queue.orders} skeleton={waiting}>
        {() => (
          <Obstacle
            icon="cube-outline"
            title="Packing list not found"
            reason="It may have shipped or no longer matches your filters."
          >
            <Button title="Back to queue" onPress={goBack} />
          </Obstacle>
        )}
      </LoadState>
    </Page>
  );
}
