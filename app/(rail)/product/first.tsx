export { FirstProductScreen as default } from '#features/outlets/wizard/first-product-screen.tsx';
