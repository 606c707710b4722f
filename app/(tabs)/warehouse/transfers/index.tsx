export { WarehouseTransfersScreen as default } from '#features/warehouse/transfers/transfers-screen.tsx';
