// A reload goes on with a product that is half typed, or that was saved with its price and still lacks its units and its
// stock. It would be typed a second time.
import { attemptSync } from '#lib/attempt.ts';
import { tabStorage } from '#platform/storage.ts';
import { useAuthStore } from '#state/auth-store.ts';
import type { ProductForm } from './product-form.ts';
import type { SaveProgress } from './save-product.ts';
import type { WizardStep } from './wizard-rules.ts';

const KEY = 'catalog:unfinished-product';

interface UnfinishedProduct {
  storeId: string | null;
  step: WizardStep;
  form: ProductForm;
  progress: SaveProgress;
}

const userId = () => useAuthStore.getState().user?.id;

export function noteUnfinished({ form, ...rest }: UnfinishedProduct): void {
  // The picture that was chosen ends with the page. A saved product has it by now.
  const kept = { ...rest, form: { ...form, photo: null }, userId: userId() };
  attemptSync('[CreateProductWizard] Could not note the product', () => tabStorage.setJson(KEY, kept));
}

export const forgetUnfinished = (): void => tabStorage.removeItem(KEY);

export function readUnfinished(storeId: string | null): UnfinishedProduct | undefined {
  const noted = tabStorage.getJson(KEY) as (UnfinishedProduct & { userId?: string }) | undefined;
  return noted?.userId === userId() && noted?.storeId === storeId ? noted : undefined;
}
