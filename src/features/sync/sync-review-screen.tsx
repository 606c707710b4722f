import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { useSafeBackHandler } from '#features/shell/navigation.tsx';
import { SYNC_REVIEW_INTRO } from '#services/sync/review/explain.ts';
import { listShownReviews } from '#services/sync/review/review-list.ts';
import { EmptyState, LoadState, Page } from '#ui/index.ts';
import { ReviewCard } from './review-card.tsx';
import { SyncStatusIcon } from './sync-status-icon.tsx';

export function SyncReviewScreen() {
  const review = useLocalQuery(['sync_queue'], listShownReviews, []);
  return (
    <Page
      title="Needs review"
      subtitle={review.data?.length ? SYNC_REVIEW_INTRO : undefined}
      keepSubtitle
      maxWidth={880}
      onBack={useSafeBackHandler()}
      actions={<SyncStatusIcon />}
    >
      <LoadState of={review} empty={<EmptyState icon="checkmark" title="Nothing needs your choice" />}>
        {(items) => items.map((item) => <ReviewCard key={item.id} item={item} />)}
      </LoadState>
    </Page>
  );
}
