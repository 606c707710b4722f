/*
 * Redirects to the report route with `low_stock`, spelled with an underscore there.
 */
import { Redirect } from '#features/shell/navigation.tsx';

export default function LowStockRoute() {
  return <Redirect href={{ pathname: '/merchant/reports/[id]', params: { id: 'low_stock' } }} />;
}
