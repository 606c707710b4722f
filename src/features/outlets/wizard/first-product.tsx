// What the wizard's products step and the first-product screen share.
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { errorMessage } from '#lib/values.ts';
import { categoryOnboardingService } from '#services/catalog/category-onboarding.ts';
import { finishOwnerWizardProductsAndAdvance, skipOwnerWizardProducts } from '#services/outlets/setup/wizard-steps.ts';
import { Icon, Stack, showInfo, Text, useAction } from '#ui/index.ts';
import styles from '../setup/setup.module.css';

/**
 * Both actions below end in this handler, so a failed save shows a notice and does not reject.
 */
const report = (error: unknown) => showInfo('Error', errorMessage(error, 'Could not save. Please try again.'));

/**
 * Without a store id the query yields null and the count falls to 0. The id is also the query's
 * dependency, so switching stores counts anew.
 */
export function useFirstProduct(storeId: string | undefined) {
  const status = useLocalQuery(
    async (db) => (storeId ? categoryOnboardingService.getStatus(storeId, db) : null),
    [storeId],
  );
  // The count is 0 while the query is still loading, so callers must check `loading` before they
  // take 0 to mean that the store has no products.
  return {
    count: status.data?.totalProductCount ?? 0,
    loading: status.loading,
    finish: useAction(() => finishOwnerWizardProductsAndAdvance(storeId).catch(report)),
    skip: useAction(() => storeId && skipOwnerWizardProducts(storeId).catch(report)),
  };
}

/**
 * Meant for a count of at least 1; both callers check that first. A count of 1 gets its own
 * sentence, while 3 gives "3 products are set up".
 */
export function ProductsReady({ count }: { count: number }) {
  return (
    <Stack role="status" gap="sm">
      <span className={styles.mark}>
        <Icon name="checkmark" size={36} />
      </span>
      <Text as="h2" variant="lg" weight="bold" align="center">
        You have a product ready to sell
      </Text>
      <Text as="p" tone="muted" align="center">
        {count === 1
          ? 'Your first product is set up. You can add more anytime from Inventory.'
          : `${count} products are set up. You can add more anytime from Inventory.`}
      </Text>
    </Stack>
  );
}
