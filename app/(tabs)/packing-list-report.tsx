export { PackingListScreen as default } from '#features/orders/packing/packing-list-screen.tsx';
