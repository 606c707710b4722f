export { ProductLayout as default } from '#features/catalog/product-layout.tsx';
