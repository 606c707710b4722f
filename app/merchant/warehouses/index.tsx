export { MerchantWarehousesScreen as default } from '#features/merchant/warehouses/warehouses-screen.tsx';
