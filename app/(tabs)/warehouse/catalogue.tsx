export { CatalogueScreen as default } from '#features/warehouse/catalogue-screen.tsx';
