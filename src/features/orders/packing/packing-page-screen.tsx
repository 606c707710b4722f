import { router, useRouteParams, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { Button, LoadState, Obstacle, Page, Row, Spinner } from '#ui/index.ts';
import { DetailScreen } from '../queue-frame.tsx';
import { useFulfilmentModeRouteGuard } from '../use-fulfilment-mode.ts';
import { PackingDetailBody } from './packing-detail-body.tsx';
import { usePackingQueue } from './use-packing-queue.ts';

const showPage = (id: string) => router.replace({ pathname: '/packing/[id]', params: { id } });

export function PackingPageScreen() {
  useFulfilmentModeRouteGuard();
  const queue = usePackingQueue();
  const page = queue.getPageById(useRouteParams().id ?? null);
  const goBack = useSafeBackHandler('/packing-list-report');

  if (page) {
    return (
      <DetailScreen>
        <PackingDetailBody
          key={page.id}
          {...{ page, queue }}
          onDismiss={goBack}
          onNavigatePage={showPage}
          onCompleted={(nextId) => (nextId ? showPage(nextId) : goBack())}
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
    <Page title="Packing list" onBack={goBack}>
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
