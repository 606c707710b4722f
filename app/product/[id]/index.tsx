import { ProductDetailScreen } from '#features/catalog/detail/product-detail-screen.tsx';
import { BesideRail } from '#features/shell/chrome/tabs-layout.tsx';
import { useRouteParams } from '#features/shell/navigation.tsx';

export default function ProductRoute() {
  const { id, mode } = useRouteParams();
  const screen = id ? <ProductDetailScreen productId={id} /> : null;
  // A master is the business's, and has nothing to do with the open outlet's menu.
  return mode === 'master' ? screen : <BesideRail>{screen}</BesideRail>;
}
