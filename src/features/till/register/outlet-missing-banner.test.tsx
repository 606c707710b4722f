// @vitest-environment happy-dom
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import { UserError } from '#lib/user-error.ts';
import { useToastStore } from '#platform/toast.ts';
import { downloadAndBootstrapStore } from '#services/sync/download/store/download-store.ts';
import {
  clearSyncRecoveryState,
  createOutletMissingState,
  setSyncRecoveryState,
} from '#services/sync/recovery/recovery-state.ts';
import { useAuthStore } from '#state/auth-store.ts';
import { useTestDatabase } from '#tests/database.ts';
import { OutletMissingBanner } from './outlet-missing-banner.tsx';

// Replaces the module's functions with mocks, so the test decides how a download ends.
vi.mock('#services/sync/download/store/download-store.ts');

useTestDatabase();

test('a till whose new database has no outlet yet says so until one is downloaded', async () => {
  useAuthStore.setState({ selectedStore: { id: 'adum', name: 'Adum', currency_code: 'GHS' } });
  // Stored before the first render, so the banner has a state to find when it mounts.
  await setSyncRecoveryState('adum', createOutletMissingState());
  // The first download is refused, and its message has to reach the cashier as a toast.
  const download = vi.mocked(downloadAndBootstrapStore).mockRejectedValue(new UserError('Refused with 503.'));
  const container = document.createElement('div');
  const root = createRoot(container);
  root.render(<OutletMissingBanner />);
  await expect.poll(() => container.textContent).toContain('can’t sell until its outlet has been downloaded');
  // Looks the button up at each press, and does nothing once the banner has gone.
  const press = () => container.querySelector('button')?.click();
  press();
  await expect.poll(() => useToastStore.getState().message).toBe('Refused with 503.');
  // Clearing the recovery state is the part of a download that the banner answers to; the returned
  // object is a bare filler for the type.
  download.mockImplementation(async (storeId) => {
    await clearSyncRecoveryState(storeId);
    return {} as Awaited<ReturnType<typeof downloadAndBootstrapStore>>;
  });
  // Presses again at every try, so a press that comes while the button is not ready does not fail
  // the test. An empty container means that the banner has gone.
  await expect
    .poll(() => {
      press();
      return container.textContent;
    })
    .toBe('');
  root.unmount();
});
