// Brings a store that was just created onto this device, pictures included.
import { useAuthStore } from '#state/auth-store.ts';
import { enterOutlet, type OutletEntryProgress } from '../entry/enter-outlet.ts';
import { cacheStoreMedia, toMediaAsset } from '../media/media-cache.ts';
import { syncOwnerWizardCompletion } from '../setup/migration-status.ts';

/**
 * `as const` keeps the keys literal, so BootstrapStep['key'] is a union of these five and a
 * misspelt step in a report fails to compile.
 */
export const BOOTSTRAP_STEPS = [
  { key: 'prepare', title: 'Prepare device', description: 'Checking store access and device readiness.' },
  { key: 'download', title: 'Download data', description: 'Fetching products, customers, and settings.' },
  { key: 'import', title: 'Import offline database', description: 'Saving data to the local offline store.' },
  { key: 'cache', title: 'Cache media', description: 'Storing product images for offline access.' },
  { key: 'finalize', title: 'Finalize setup', description: 'Wrapping up onboarding and syncing state.' },
] as const;

export type BootstrapStep = (typeof BOOTSTRAP_STEPS)[number];

export interface BootstrapProgress {
  step: BootstrapStep['key'];
  message: string;
  /** How much of the step is done, where that is known. */
  fraction?: number;
}

/**
 * No entry stage leads to 'cache' or 'finalize': downloadNewStore reports those two itself. The
 * Record type makes a stage without a step a type error.
 */
const STEP_OF_STAGE: Record<OutletEntryProgress['stage'], BootstrapStep['key']> = {
  device: 'prepare',
  checking: 'prepare',
  presync: 'prepare',
  context: 'prepare',
  fetching: 'download',
  processing: 'download',
  importing: 'import',
  finalizing: 'import',
  completed: 'import',
};

/** `warning` says which pictures are missing; the store works without them. */
export async function downloadNewStore(
  storeId: string,
  report: (progress: BootstrapProgress) => void,
): Promise<{ deviceRequiresAuth: boolean; warning?: string }> {
  const { deviceRequiresAuth, download } = await enterOutlet({
    storeId,
    userId: useAuthStore.getState().user?.id,
    forceDownload: true,
    // Three stages share the 'import' step. Once 'finalizing' begins, the step is reported as
    // full, whatever fraction that stage carries.
    onProgress: ({ stage, message, fraction }) =>
      report({
        step: STEP_OF_STAGE[stage],
        message,
        fraction: stage === 'finalizing' || stage === 'completed' ? 1 : fraction,
      }),
  });
  // Pictures and wizard completion are skipped here, so the caller gets no 'cache' or 'finalize'
  // report and no warning.
  if (deviceRequiresAuth) return { deviceRequiresAuth };

  const assets = (download?.media ?? []).map(toMediaAsset);
  const media = await cacheStoreMedia(storeId, assets, (message, fraction) =>
    report({ step: 'cache', message, fraction }),
  );

  report({ step: 'finalize', message: 'Almost there…' });
  // A rejection here fails the whole call, although data and pictures have been dealt with by
  // then. Failed pictures only become the warning below.
  await syncOwnerWizardCompletion(storeId);
  return { deviceRequiresAuth, warning: media.failed > 0 ? media.finalMessage : undefined };
}
