/*
 * Redirects to `/store/cover-customers` in `perm` mode; a blank or missing customer id becomes
 * undefined, never an empty string.
 */
import { Redirect, useRouteParams } from '#features/shell/navigation.tsx';

export default function TransferCustomerRoute() {
  const customerId = useRouteParams().customerId?.trim() || undefined;
  return <Redirect href={{ pathname: '/store/cover-customers', params: { mode: 'perm', customerId } }} />;
}
