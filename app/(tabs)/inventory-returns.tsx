export { InventoryReturnsScreen as default } from '#features/inventory/returns/returns-screen.tsx';
