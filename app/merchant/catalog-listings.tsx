export { CatalogListingsScreen as default } from '#features/merchant/catalog/listings/catalog-listings-screen.tsx';
