export { SuppliersScreen as default } from '#features/bayloft/suppliers-screen.tsx';
