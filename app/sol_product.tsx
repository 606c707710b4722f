/*
 * Renders the shared HTML mock screen with the id `sol_product`.
 */
import { ProductHtmlMockScreen } from '#features/merchant/routes/mock-frame-screen.tsx';

export default () => <ProductHtmlMockScreen id="sol_product" />;
