export { VanInventoryScreen as default } from '#features/field/van/van-inventory-screen.tsx';
