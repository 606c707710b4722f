// The steps of the owner's set-up: which are done, and which comes next.
import { getRow } from '#db/rows.ts';
import type { LocalDb } from '#db/types.ts';
import { attemptSync } from '#lib/attempt.ts';
import { router } from '#platform/navigation.ts';
import { tabStorage } from '#platform/storage.ts';
import { resolveMerchantId } from '#services/auth/selected-store.ts';
import { categoryOnboardingService } from '#services/catalog/category-onboarding.ts';
import type { SelectedStore } from '#state/auth-store.ts';
import { storeNeedsBranding } from '../branding.ts';
import { isKycSubmitted } from '../verification/business-papers.ts';
import { getHeldMigrationStatus } from './migration-status.ts';
import { readVerification } from './setup-tasks.ts';

export const OWNER_WIZARD_STEPS = [
  'profile',
  'store-details',
  'audience',
  'branding',
  'products',
  'verification',
  'store',
  'finish',
] as const;

export type OwnerWizardStep = (typeof OWNER_WIZARD_STEPS)[number];
/**
 * The finish is left out because it is where the wizard ends, not something that can be done or
 * missing.
 */
export type WizardProgress = Record<Exclude<OwnerWizardStep, 'finish'>, boolean>;

export const REQUIRED_STEPS = ['profile', 'store-details', 'audience', 'store'] as const;

/**
 * Differs from the list above in one place: the contact phone comes before products and
 * verification, so an owner who returns meets the required gap before those two.
 */
const OPENING_ORDER = [
  'profile',
  'store-details',
  'audience',
  'branding',
  'store',
  'products',
  'verification',
] as const;

/**
 * The cloud's answer stands even when it is false. The status on this device is used only when
 * that answer is undefined, as when offline.
 */
async function isVerificationDone(store: SelectedStore, db?: LocalDb): Promise<boolean> {
  const isKnown = await readVerification(store, db);
  return (
    isKnown ??
    isKycSubmitted((await getRow('merchants', (await resolveMerchantId(store.id, db)) ?? '', db))?.kyc_status)
  );
}

/**
 * The id must be that of the selected outlet: the channel and the audience are read from the store
 * that the session holds, whatever id is passed.
 */
async function readRequiredProgress(
  storeId: string,
  db?: LocalDb,
): Promise<Pick<WizardProgress, (typeof REQUIRED_STEPS)[number]>> {
  const status = await getHeldMigrationStatus(storeId, db);
  return {
    profile: !status.missingOwnerLastName,
    'store-details': !status.missingPlatformCategory,
    audience: !status.missingStoreAudience,
    store: !status.missingStorePhone,
  };
}

export const readWizardProgress = async (store: SelectedStore, db?: LocalDb): Promise<WizardProgress> => ({
  ...(await readRequiredProgress(store.id, db)),
  branding: !storeNeedsBranding(store),
  products: (await categoryOnboardingService.getProductCounts(store.id, db)).total > 0,
  verification: await isVerificationDone(store, db),
});

type OptionalStep = 'branding' | 'verification';

const skippedKey = (storeId: string) => `setup:skipped:${storeId}`;

function skippedSteps(storeId: string): unknown[] {
  // Anything stored that is not an array counts as no steps.
  const steps = tabStorage.getJson(skippedKey(storeId));
  return Array.isArray(steps) ? steps : [];
}

/** The sign-up has just asked for it, and the set-up that follows must not ask again. */
export function noteAskedStep(step: OptionalStep, storeId: string | undefined): void {
  if (!storeId) return;
  // The set keeps a step from being noted twice.
  const steps = [...new Set([...skippedSteps(storeId), step])];
  // If the note cannot be stored, the sign-up goes on, and the wizard may ask for that step again.
  attemptSync('[OwnerWizard] Could not note a step', () => tabStorage.setJson(skippedKey(storeId), steps));
}

/**
 * Takes the first step that is neither done nor noted as asked. With branding noted and the phone
 * missing, the answer is 'store'.
 */
export const openingStep = (done: WizardProgress, storeId = ''): OwnerWizardStep =>
  OPENING_ORDER.find((step) => !done[step] && !skippedSteps(storeId).includes(step)) ?? 'finish';

/** Once `step` has been saved or skipped. */
export async function stepAfter(step: keyof WizardProgress, storeId: string): Promise<OwnerWizardStep> {
  // Reads the required steps alone, so moving on does not wait for the verification status or a
  // product count.
  const done = await readRequiredProgress(storeId);
  // Shared by the two steps that can precede it. After 'profile' with the channel set and the
  // audience missing, the next step is 'audience'.
  const afterChannel = done.audience ? 'branding' : 'audience';
  const next = (
    {
      profile: done['store-details'] ? afterChannel : 'store-details',
      'store-details': afterChannel,
      audience: 'branding',
      branding: 'products',
      products: 'verification',
      verification: done.store ? 'finish' : 'store',
      store: 'finish',
    } as const
  )[step];
  // A noted step is treated as just done, so the search moves on from it: after 'audience' with
  // branding noted, it answers 'products'. It must end, since each entry above leads to a later
  // step.
  return next !== 'finish' && skippedSteps(storeId).includes(next) ? stepAfter(next, storeId) : next;
}

export const ownerWizardHref = (step: OwnerWizardStep) => `/(auth)/owner-setup-wizard?step=${step}` as const;

/** The step stands in the address, so that a reload stays on it. */
export const advanceOwnerWizardToStep = (step: OwnerWizardStep): void => router.replace(ownerWizardHref(step));

const completeOwnerWizardProductsStep = (storeId: string) =>
  categoryOnboardingService.autoDetectAndUpdateStatus(storeId);

export async function finishOwnerWizardProductsAndAdvance(storeId?: string | null): Promise<void> {
  // Awaited before the move, so that the product status is up to date when the next step opens.
  if (storeId) await completeOwnerWizardProductsStep(storeId);
  // Without an outlet there are no notes to look up, so it goes straight to the step that normally
  // follows products.
  advanceOwnerWizardToStep(storeId ? await stepAfter('products', storeId) : 'verification');
}

/**
 * The skip is recorded first; if that fails, the wizard stays on products.
 */
export async function skipOwnerWizardProducts(storeId: string): Promise<void> {
  await categoryOnboardingService.markSetupSkipped(storeId);
  advanceOwnerWizardToStep(await stepAfter('products', storeId));
}
