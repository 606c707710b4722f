// Offered to callers to come: a sync button for a screen's header.
export { HeaderSyncButton } from './sync-status-bar.tsx';
