// A product is saved with its price, and gets its units and its stock afterwards. A reload in between goes on with it,
// or it would stay without stock and be typed a second time.
import { attemptSync } from '#lib/attempt.ts';
import { tabStorage } from '#platform/storage.ts';
import { useAuthStore } from '#stores/auth-store.ts';
import type { ProductForm } from './product-form.ts';
import type { SaveProgress } from './save-product.ts';
import type { WizardStep } from './wizard-rules.ts';

const KEY = 'catalog:unfinished-product';

interface UnfinishedProduct {
  step: WizardStep;
  form: ProductForm;
  progress: SaveProgress;
}

const userId = () => useAuthStore.getState().user?.id;

export function noteUnfinished({ step, form, progress }: UnfinishedProduct): void {
  // The picture that was chosen ends with the page, and the product has it by now.
  const kept = { step, form: { ...form, photo: null }, progress, userId: userId() };
  attemptSync('[CreateProductWizard] Could not note the product', () => tabStorage.setJson(KEY, kept));
}

export const forgetUnfinished = (): void => tabStorage.removeItem(KEY);

export function readUnfinished(storeId: string | null): UnfinishedProduct | undefined {
  const noted = tabStorage.getJson(KEY) as (UnfinishedProduct & { userId?: string }) | undefined;
  return noted?.userId === userId() && noted?.progress.product?.store_id === storeId ? noted : undefined;
}
