/*
 * Redirects to the assets hub with its price-books tab already chosen.
 */
import { Redirect } from '#features/shell/navigation.tsx';

export default () => <Redirect href="/merchant/merchant-hub/assets?tab=price-books" />;
