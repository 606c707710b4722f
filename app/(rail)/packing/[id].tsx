export { PackingPageScreen as default } from '#features/orders/packing/packing-page-screen.tsx';
