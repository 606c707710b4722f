import { loadPatiently } from '#lib/async.ts';
import { type AuthStoreState, activeStoreId, useAuthStore } from '#state/auth-store.ts';

/** Null where there is nothing to listen to. */
function seatOf(state: AuthStoreState): string | null {
  const storeId = activeStoreId(state);
  return state.isAuthenticated && state.authMode === 'online' && storeId ? `${state.user?.id}@${storeId}` : null;
}

async function follow(): Promise<void> {
  const [{ socketService }, handlers] = await loadPatiently(() =>
    Promise.all([import('./socket-service.ts'), import('../events/handlers.ts'), import('socket.io-client')]),
  );
  handlers.initializeRealtimeSyncHandlers();
  if (seatOf(useAuthStore.getState())) await socketService.connect();
  else socketService.disconnect();
}

/** Keeps the real-time connection open for whoever works in an outlet with a server session, and for nobody else. */
export function connectSocketWithSession(): () => void {
  const begin = () => follow().catch((error) => console.warn('[Socket] Could not load the real-time client:', error));
  if (seatOf(useAuthStore.getState())) void begin();
  return useAuthStore.subscribe((state, before) => {
    if (seatOf(state) !== seatOf(before)) void begin();
  });
}
