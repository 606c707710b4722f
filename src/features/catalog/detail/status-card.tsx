/*
 * Shows whether a product is active and how far its changes have come, and lets a manager switch
 * its status or delete it. `asking` holds which sheet is open, so there is at most one, and each
 * opening mounts it afresh with an empty field. Switching the status asks for five random letters
 * and deleting asks for the product's name. Both sheets close only after the service has
 * succeeded; on an error they stay open with what was typed.
 */
import { useState } from 'react';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { counted, quantityText } from '#lib/quantity.ts';
import { dotted, errorMessage } from '#lib/values.ts';
import { productService } from '#services/catalog/product-service.ts';
import {
  canDeleteProducts,
  deleteNameMatches,
  deleteProductPermanently,
  getProductDeleteImpact,
} from '#services/catalog/products/delete-product.ts';
import type { ProductDetails, ProductSyncState } from '#services/catalog/products/product-details.ts';
import { inDeviceWords } from '#services/sync/health/device-words.ts';
import { activeStoreId } from '#state/auth-store.ts';
import { Button, KeyValueList, LoadState, Sheet, Stack, showInfo, Text, TextField, useAction } from '#ui/index.ts';
import { useImageUploadQueue } from '../form/use-image-upload-queue.ts';
import { ProductWorkspaceCard, SettingsRow, WorkspaceFooterButton } from '../form/workspace-card.tsx';

/** Without I and O, which read as digits. */
const LETTERS = 'ABCDEFGHJKLMNPQRSTUVWXYZ';

/**
 * With 24 letters the index runs from 0 to 23 and so always hits one. The same letter may come up
 * twice.
 */
const makeConfirmLetters = (): string =>
  Array.from({ length: 5 }, () => LETTERS[Math.floor(Math.random() * LETTERS.length)]).join('');

interface SheetProps {
  details: ProductDetails;
  onClose(): void;
}

function StatusSheet({ details, onClose }: SheetProps) {
  // The function is passed, not called, so the letters are drawn once per opening. Drawn on each
  // render, they would change with every key the user types.
  const [letters] = useState(makeConfirmLetters);
  // Fixed at opening as well. Should the details reload with the new status while the sheet is
  // still up, the title, the button and the closing message would otherwise switch to the opposite
  // action.
  const [activates] = useState(!details.isActive);
  const [typed, setTyped] = useState('');
  const change = useAction(async () => {
    // Spaces around the letters and lower case are forgiven: " abcde " matches ABCDE. A wrong
    // entry changes nothing and leaves the sheet open.
    if (typed.trim().toUpperCase() !== letters) {
      return showInfo('Incorrect letters', 'Type the 5 letters exactly to confirm this action.');
    }
    try {
      // Awaited before closing, so a failure goes to the `catch` with the sheet still there for
      // another try.
      await productService.toggleActiveStatus(details.product.id, activates);
      onClose();
      if (activates) showInfo('Product activated', 'This product is now visible in POS and marketplace listings.');
      else showInfo('Product deactivated', 'This product is now hidden from POS and marketplace listings.');
    } catch (error) {
      console.error('[ProductDetailScreen] Failed to change the status:', error);
      showInfo('Error', 'Unable to update product status right now.');
    }
  });
  const verb = activates ? 'Activate' : 'Deactivate';
  return (
    <Sheet
      visible
      title={`${verb} product`}
      subtitle={details.product.name}
      busy={change.busy}
      onClose={onClose}
      onSubmit={change.run}
      footer={<Button type="submit" variant={activates ? 'primary' : 'danger'} title={verb} loading={change.busy} />}
    >
      <Stack>
        <Text as="output" aria-label="Letters" variant="xl" weight="bold" mono align="center">
          {letters}
        </Text>
        <TextField
          label="Type these letters to confirm"
          autoFocus
          autoCapitalize="characters"
          value={typed}
          onChange={setTyped}
        />
      </Stack>
    </Sheet>
  );
}

function DeleteSheet({ details, role, onClose, onDeleted }: SheetProps & Omit<StatusCardProps, 'details'>) {
  const { id: productId, name } = details.product;
  // The counts only inform. The name field stands outside their `LoadState`, and the delete button
  // does not wait for them.
  const impact = useLocalQuery((db) => getProductDeleteImpact(productId, db), [productId], { once: true });
  const [typed, setTyped] = useState('');
  const matches = deleteNameMatches(typed, name);
  const remove = useAction(async () => {
    // Checked here as well as on the button, so a submit that comes by another way does nothing
    // while the name does not match.
    if (!matches) return;
    try {
      // The active store is read at the moment of deleting, not when the sheet was opened.
      await deleteProductPermanently({ productId, storeId: activeStoreId(), role });
      // The sheet goes first, because `onDeleted` puts up a notice of its own and then leaves the
      // page. A failed delete reaches neither call.
      onClose();
      onDeleted();
    } catch (error) {
      console.error('[ProductDetailScreen] Failed to delete:', error);
      showInfo('Error', errorMessage(error, 'Unable to delete this product right now.'));
    }
  });
  return (
    <Sheet
      visible
      title="Delete product"
      subtitle={name}
      busy={remove.busy}
      onClose={onClose}
      onSubmit={remove.run}
      footer={
        <Button type="submit" variant="danger" title="Delete for good" disabled={!matches} loading={remove.busy} />
      }
    >
      <Stack>
        <p>It leaves every till of the business, and its stock with it. Past sales keep its name.</p>
        <LoadState of={impact}>
          {({ salesCount, stockQuantity, openOrdersCount }) => (
            <KeyValueList
              items={[
                { label: 'Past sales', value: salesCount },
                { label: 'In stock', value: quantityText(stockQuantity), tone: stockQuantity ? 'warning' : undefined },
                { label: 'Open orders', value: openOrdersCount, tone: openOrdersCount ? 'warning' : undefined },
              ]}
            />
          )}
        </LoadState>
        <TextField label="Type the product's name to confirm" autoFocus value={typed} onChange={setTyped} />
      </Stack>
    </Sheet>
  );
}

/**
 * All five texts are built and the status picks one, so a status without an entry here would fail
 * the type check. For a failure the worded error follows after a colon; if it comes out empty, the
 * filter removes it and the colon goes too.
 */
const syncText = ({ status, pendingCount, failedCount, lastError }: ProductSyncState): string =>
  ({
    synced: 'Synced',
    kept_here: 'Only on this device',
    processing: 'Sending…',
    pending: `${counted(pendingCount, 'change')} waiting to sync`,
    failed: [`${counted(failedCount, 'change')} failed`, inDeviceWords(lastError ?? '')].filter(Boolean).join(': '),
  })[status];

interface StatusCardProps {
  details: ProductDetails;
  role: string | null;
  onDeleted(): void;
}

export function StatusCard(props: StatusCardProps) {
  const { details, role } = props;
  const [asking, setAsking] = useState<'status' | 'delete' | null>(null);
  const close = () => setAsking(null);
  // Waiting photos are counted from the upload queue, apart from the product's own sync state, and
  // the two are joined below.
  const photos = useImageUploadQueue({ productId: details.product.id }).queuedUploads.length;
  const { syncState } = details;
  // "Synced" is left out while photos wait, as it would contradict them. Synced with 2 waiting
  // photos shows only the photos, pending with 2 shows both, and synced with none shows "Synced",
  // so the row is never empty.
  const changes = dotted(
    (syncState.status !== 'synced' || photos === 0) && syncText(syncState),
    photos > 0 && `${counted(photos, 'photo')} waiting to go up`,
  );
  // One check covers both actions in the footer. Without it no sheet can be opened; with it the
  // role still goes along to the delete service.
  const isManager = canDeleteProducts(role);
  const footer = isManager && (
    <>
      <WorkspaceFooterButton icon="trash-outline" label="Delete product" onPress={() => setAsking('delete')} />
      <WorkspaceFooterButton label={details.isActive ? 'Deactivate' : 'Activate'} onPress={() => setAsking('status')} />
    </>
  );
  return (
    <ProductWorkspaceCard title="Status" defaultExpanded footer={footer}>
      <SettingsRow label="At this outlet">
        {details.isActive ? 'Active' : <Text tone="warning">Inactive</Text>}
      </SettingsRow>
      <SettingsRow label="Changes">
        <Text tone={syncState.status === 'failed' ? 'danger' : undefined}>{changes}</Text>
      </SettingsRow>
      {asking === 'status' && <StatusSheet details={details} onClose={close} />}
      {asking === 'delete' && <DeleteSheet {...props} onClose={close} />}
    </ProductWorkspaceCard>
  );
}
