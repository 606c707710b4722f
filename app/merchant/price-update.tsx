export { PriceUpdateScreen as default } from '#features/merchant/prices/price-update-screen.tsx';
