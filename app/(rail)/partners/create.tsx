/*
 * Opens the shared partner form with its mode fixed to `create`.
 */
import { PartnerFormScreen } from '#features/partners/partner-form-screen.tsx';

export default () => <PartnerFormScreen mode="create" />;
