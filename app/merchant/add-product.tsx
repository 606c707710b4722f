export { AddProductRoute as default } from '#features/merchant/routes/add-product-route.tsx';
