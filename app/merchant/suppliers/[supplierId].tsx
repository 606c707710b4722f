export { SupplierFormScreen as default } from '#features/merchant/suppliers/supplier-form-screen.tsx';
