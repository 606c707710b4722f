export { CreateWarehouseRoute as default } from '#features/merchant/warehouses/create-warehouse-route.tsx';
