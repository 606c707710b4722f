export { WarehouseBatchScreen as default } from '#features/orders/packing/warehouse-batch-screen.tsx';
