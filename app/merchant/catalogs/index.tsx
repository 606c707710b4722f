export { CatalogsEntryScreen as default } from '#features/merchant/routes/catalogs-entry-screen.tsx';
