/*
 * Renders the shared HTML mock screen with the id `glm_product`.
 */
import { ProductHtmlMockScreen } from '#features/merchant/routes/mock-frame-screen.tsx';

export default () => <ProductHtmlMockScreen id="glm_product" />;
