export { SyncStatusScreen as default } from '#features/sync/sync-status-screen.tsx';
