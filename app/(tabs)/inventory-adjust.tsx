export { InventoryAdjustScreen as default } from '#features/inventory/adjust/inventory-adjust-screen.tsx';
