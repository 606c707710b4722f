/*
 * Shows the changes that need a choice, next to those that wait for somebody else. Two local
 * queries run for the same decider. The cards pass through LoadState, while the counts go straight
 * to WaitsForOthers, which draws nothing until they arrive, so either part may appear first.
 */
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useSafeBackHandler } from '#features/shell/navigation.tsx';
import { countChangesWaiting } from '#services/outbox/whole-changes.ts';
import { listReviewCards, reviewIntro } from '#services/sync/review/review-cards.ts';
import { EmptyState, LoadState, Page } from '#ui/index.ts';
import { ReviewCards } from './review-card.tsx';
import { WaitsForOthers } from './status-rows.tsx';
import { SyncStatusIcon } from './sync-status-icon.tsx';
import { useDecider } from './use-sync-access.ts';

export function SyncReviewScreen() {
  const decider = useDecider();
  // The list may be undefined or empty at first, so the subtitle checks its length and reviewIntro
  // gets at least one card.
  const review = useLocalQuery((db) => listReviewCards(decider, db), [decider], { also: ['sync_queue'] });
  const changes = useLocalQuery((db) => countChangesWaiting(decider, db), [decider], { also: ['sync_queue'] });
  return (
    <Page
      subtitle={review.data?.length ? reviewIntro(review.data) : undefined}
      keepSubtitle
      maxWidth={880}
      onBack={useSafeBackHandler()}
      actions={<SyncStatusIcon />}
    >
      <WaitsForOthers changes={changes.data} />
      <LoadState of={review} empty={<EmptyState icon="checkmark" title="Nothing needs your choice" />}>
        {(cards) => <ReviewCards cards={cards} />}
      </LoadState>
    </Page>
  );
}
