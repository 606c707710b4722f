/*
 * Sends this address on to `/categories`, so it shows no screen itself.
 */
import { Redirect } from '#features/shell/navigation.tsx';

export default function ManageCategories() {
  return <Redirect href="/categories" />;
}
