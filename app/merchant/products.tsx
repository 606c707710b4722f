export { MerchantProductsScreen as default } from '#features/merchant/catalog/masters/merchant-products-screen.tsx';
