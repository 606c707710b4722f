/*
 * Shows the shelf labels of the open outlet and lets its own ones be added, changed and deleted.
 * One local query brings the labels together with the id of the store they were read for, and that
 * id then decides which rows can be edited, which store the editor saves to and whether the user
 * is sent off to choose a store. The editor is a sheet over the list, opened by setting `editing`.
 */
import { useEffect, useState } from 'react';
import type { LocalDb } from '#db/types.ts';
import { useLocalQuery } from '#features/shared/use-local-query.ts';
import { router, useSafeBackHandler } from '#features/shell/navigation.tsx';
import { UserError } from '#lib/user-error.ts';
import { secureStorage } from '#platform/secure-storage.ts';
import { categoryService, type ShelfLabel } from '#services/catalog/category-service.ts';
import { activeStoreId, useAuthStore } from '#state/auth-store.ts';
import {
  Banner,
  confirm,
  EmptyState,
  IconButton,
  ListRow,
  LoadState,
  Page,
  Row,
  showInfo,
  VirtualList,
} from '#ui/index.ts';
import { ShelfLabelEditor } from './shelf-label-editor.tsx';

/** The outlet's own, then those that its register shows because shared products came with them. */
async function readLabels(storeId: string, db?: LocalDb): Promise<ShelfLabel[]> {
  // Names are compared exactly, and the outlet's own label wins: with an own "Drinks", an offered
  // "Drinks" is left out while an offered "drinks" stays.
  const own = await categoryService.getAll(storeId, db);
  const others = (await categoryService.getOffered(storeId, undefined, db)).filter(
    ({ name }) => !own.some((o) => o.name === name),
  );
  return [...own, ...others];
}

async function loadLabels(openStoreId: string | null, db?: LocalDb) {
  try {
    // The auth store may have no open store, and then the id in secure storage is used. If that is
    // missing too, the result is an empty list with no `storeId`, which is an answer and not an
    // error.
    const storeId = openStoreId ?? (await secureStorage.getCurrentStoreId());
    return { storeId, labels: storeId ? await readLabels(storeId, db) : [] };
  } catch (cause) {
    console.error('Error loading categories:', cause);
    throw new UserError('Failed to load categories', { cause });
  }
}

async function remove({ id, name }: ShelfLabel): Promise<void> {
  // Anything but a yes ends it here, before the service is called.
  if (!(await confirm('Delete Shelf Label', `Delete "${name}"?`, { confirmText: 'Delete', destructive: true }))) return;
  try {
    await categoryService.delete(id);
  } catch (error) {
    console.error('Error deleting category:', error);
    showInfo('Error', 'Failed to delete shelf label');
  }
}

export function CategoriesScreen() {
  const openStoreId = useAuthStore(activeStoreId);
  const outletName = useAuthStore((state) => state.selectedStore?.name);
  const shelves = useLocalQuery((db) => loadLabels(openStoreId, db), [openStoreId]);
  // Null keeps the editor closed, `{}` opens it for a new label, and `{ label }` for that one.
  const [editing, setEditing] = useState<{ label?: ShelfLabel } | null>(null);

  // Absent data proves nothing about the store, so a load that is running or has failed without
  // data sends nobody away.
  const hasNoStore = !shelves.loading && shelves.data !== undefined && !shelves.data.storeId;
  useEffect(() => {
    if (!hasNoStore) return;
    router.replace('/(auth)/store-selection');
    showInfo('No Store Selected', 'Please select a store first.');
  }, [hasNoStore]);

  const renderRow = (label: ShelfLabel) => {
    // Compared with the store the labels were loaded for, not with the one open now. Rows of other
    // outlets get no buttons.
    const isOwn = label.store_id === shelves.data?.storeId;
    return (
      <ListRow
        title={label.name}
        subtitle={isOwn ? label.description : 'Kept by another outlet of the business'}
        trailing={
          isOwn && (
            <Row gap={0}>
              <IconButton icon="create-outline" label={`Edit ${label.name}`} onPress={() => setEditing({ label })} />
              <IconButton icon="trash-outline" label={`Delete ${label.name}`} onPress={() => remove(label)} />
            </Row>
          )
        }
      />
    );
  };

  return (
    <Page
      eyebrow={outletName}
      maxWidth={720}
      onBack={useSafeBackHandler('/(tabs)/products')}
      actions={<IconButton variant="framed" icon="add" label="Add shelf label" onPress={() => setEditing({})} />}
    >
      <Banner title="POS-only organization">
        Shelf labels help your staff find products in-store. They are not used for marketplace category filters — use
        product subcategories for that.
      </Banner>
      <LoadState
        of={shelves}
        isEmpty={({ labels }) => labels.length === 0}
        empty={
          <EmptyState
            icon="pricetags-outline"
            title="No shelf labels yet"
            description="Add labels to organize products on your shelves or aisles"
          />
        }
      >
        {({ labels }) => <VirtualList surface label="Shelf labels" rows={labels} renderRow={renderRow} />}
      </LoadState>
      {editing && <ShelfLabelEditor {...editing} storeId={shelves.data?.storeId} onClose={() => setEditing(null)} />}
    </Page>
  );
}
