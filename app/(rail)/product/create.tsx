export { CreateProductScreen as default } from '#features/catalog/create/create-product-screen.tsx';
