/*
 * Shows the empty state of a product list, with the way to add a first product. Someone who may
 * not create products gets no action label, though the handler is passed either way.
 */
import { usePermission } from '#features/auth/use-permission.ts';
import { router } from '#features/shell/navigation.tsx';
import { STORE_TILL_CREATE_PRODUCT_HREF } from '#services/navigation/paths.ts';
import { EmptyState } from '#ui/index.ts';

export const addProduct = () => router.push(STORE_TILL_CREATE_PRODUCT_HREF);

/** For the lists of an outlet that has none at all. */
export function NoProducts({ description }: { description: string }) {
  const { can } = usePermission();
  return (
    <EmptyState
      icon="cube-outline"
      title="No products yet"
      description={description}
      actionLabel={can('products', 'create') ? 'Add product' : undefined}
      onAction={addProduct}
    />
  );
}
