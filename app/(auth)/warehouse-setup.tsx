export { FirstWarehouseScreen as default } from '#features/warehouse/create-warehouse-screen.tsx';
