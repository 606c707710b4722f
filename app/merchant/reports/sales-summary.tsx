/*
 * Redirects to the report route with the id `daily_summary`, not `sales_summary`.
 */
import { Redirect } from '#features/shell/navigation.tsx';

export default function SalesSummaryRoute() {
  return <Redirect href={{ pathname: '/merchant/reports/[id]', params: { id: 'daily_summary' } }} />;
}
