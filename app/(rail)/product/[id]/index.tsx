/*
 * Hands the id from the address to the product detail screen, and renders nothing when the id is
 * missing or empty.
 */
import { ProductDetailScreen } from '#features/catalog/detail/product-detail-screen.tsx';
import { useRouteParams } from '#features/shell/navigation.tsx';

export default function ProductRoute() {
  const { id } = useRouteParams();
  return id ? <ProductDetailScreen productId={id} /> : null;
}
