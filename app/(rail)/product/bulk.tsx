/*
 * Forwards this address to `/merchant/bulk`, carrying no parameters along.
 */
import { Redirect } from '#features/shell/navigation.tsx';

export default () => <Redirect href="/merchant/bulk" />;
