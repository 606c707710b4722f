export { InventoryIsolationScreen as default } from '#features/inventory/isolation/isolation-screen.tsx';
