export { WalkUpSaleScreen as default } from '#features/orders/trials/walk-up-sale-screen.tsx';
