/*
 * Forwards to the movements screen, passing on just `productId`, `doc` and `view`.
 */
import { Redirect, useRouteParams } from '#features/shell/navigation.tsx';

export default function Ledger() {
  const { productId, doc, view } = useRouteParams();
  return <Redirect href={{ pathname: '/(tabs)/bayloft/movements', params: { productId, doc, view } }} />;
}
