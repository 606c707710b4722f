export { SyncReviewScreen as default } from '#features/sync/sync-review-screen.tsx';
