export { CategoriesScreen as default } from '#features/catalog/categories/categories-screen.tsx';
