export { CreateSupplierRedirect as default } from '#features/warehouse/suppliers/suppliers-screen.tsx';
