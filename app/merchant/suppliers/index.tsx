export { MerchantSuppliersScreen as default } from '#features/merchant/suppliers/suppliers-screen.tsx';
