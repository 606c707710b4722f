export { StoreProductsScreen as default } from '#features/catalog/list/store-products-screen.tsx';
