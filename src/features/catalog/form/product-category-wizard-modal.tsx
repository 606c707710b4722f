/*
 * Lets the user choose a product's category and fill in its specifications on a sheet, then hands
 * the result to the caller. The classifier edits a local copy through `setValue`, and only saving
 * passes it on, so cancelling leaves the caller's value as it was. Saving needs a connection and a
 * chosen subcategory, and looks up the readable label before calling `onSave`.
 */
import { useState } from 'react';
import { errorMessage } from '#lib/values.ts';
import { useNetworkStatus } from '#platform/use-network-status.ts';
import { getGlobalTaxonomyIndex } from '#services/catalog/taxonomy/platform-catalog.ts';
import type { ProductTaxonomyValue } from '#services/catalog/taxonomy/spec-values.ts';
import { leafLabel } from '#services/catalog/taxonomy/taxonomy-index.ts';
import { Button, OfflineNotice, Sheet, Stack, showInfo, Text, useAction } from '#ui/index.ts';
import styles from './form.module.css';
import { SHORTEST_TELLING_NAME, SmartProductClassifier } from './smart-product-classifier.tsx';

/**
 * Carries a definite `subcategoryId`, since saving stops while none is chosen, and a label so that
 * the caller needn't look one up.
 */
export interface ChosenCategory extends Pick<ProductTaxonomyValue, 'specSchemaVersion' | 'specValues'> {
  subcategoryId: string;
  label: string;
}

interface WizardProps {
  visible: boolean;
  onClose(): void;
  /** The caller closes the wizard. */
  onSave(category: ChosenCategory): void;
  storeId?: string | null;
  productName: string;
  initialClassifier: ProductTaxonomyValue;
}

/** Works on a copy, which starts anew at each opening and when `initialClassifier` changes. */
export const ProductCategoryWizardModal = (props: WizardProps) =>
  props.visible && <OpenWizard key={JSON.stringify(props.initialClassifier)} {...props} />;

function OpenWizard({ onClose, onSave, storeId, productName, initialClassifier }: WizardProps) {
  const { isOnline } = useNetworkStatus();
  // `useState` reads its initial value only on mounting. A changed `initialClassifier` gets in
  // through the new `key` above, which mounts a fresh wizard and drops unsaved choices.
  const [value, setValue] = useState(initialClassifier);

  const save = useAction(async () => {
    const { subcategoryId, specSchemaVersion, specValues } = value;
    // Repeats the conditions that disable the save button, and ends without a message.
    if (!isOnline || !subcategoryId) return;
    try {
      // The index serves only to find the label. If the index or the leaf is missing, the category
      // is still saved, as "Category set"; if loading throws, `onSave` isn't reached and the sheet
      // stays open for another try.
      const leaf = (await getGlobalTaxonomyIndex())?.leaves.find(({ id }) => id === subcategoryId);
      onSave({ subcategoryId, specSchemaVersion, specValues, label: (leaf && leafLabel(leaf)) || 'Category set' });
    } catch (error) {
      showInfo('Error', errorMessage(error, 'Could not load the categories.'));
    }
  });

  return (
    <Sheet
      visible
      placement="page"
      width={680}
      title="Set category"
      subtitle="Online advanced setup"
      closeLabel="Close category wizard"
      onClose={onClose}
      footer={
        <>
          <Button variant="secondary" title="Cancel" onPress={onClose} />
          <Button
            title="Save category"
            disabled={!isOnline || !value.subcategoryId}
            loading={save.busy}
            onPress={save.run}
          />
        </>
      }
    >
      <Stack className={styles.wizard}>
        <Text as="p" tone="neutral">
          Pick the closest product category. Your store type does not limit what you sell.
        </Text>
        <OfflineNotice>Connect to the internet to search categories and load specifications.</OfflineNotice>
        {productName.trim().length < SHORTEST_TELLING_NAME && (
          <Text as="p" variant="sm" tone="muted">
            Add a product name to get better suggestions.
          </Text>
        )}
        <SmartProductClassifier
          channelId={null}
          storeId={storeId}
          productName={productName}
          value={value}
          isOnline={isOnline}
          onChange={setValue}
        />
      </Stack>
    </Sheet>
  );
}
