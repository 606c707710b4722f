export { WarehouseStockScreen as default } from '#features/warehouse/stock-screen.tsx';
