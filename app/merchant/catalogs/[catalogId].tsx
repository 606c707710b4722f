export { CatalogProductsScreen as default } from '#features/merchant/catalog/masters/catalog-products-screen.tsx';
