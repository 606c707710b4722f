export { InventoryTabScreen as default } from '#features/inventory/grid/inventory-tab-screen.tsx';
