export { InventoryReportsScreen as default } from '#features/inventory/alerts/stock-reports-screen.tsx';
