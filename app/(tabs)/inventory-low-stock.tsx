export { InventoryLowStockScreen as default } from '#features/inventory/alerts/low-stock-screen.tsx';
