/*
 * Shows the shared customers directory with its purpose set to `lookup`.
 */
import { CustomersDirectory } from '#features/customers/directory/customers-directory.tsx';

export default () => <CustomersDirectory purpose="lookup" />;
