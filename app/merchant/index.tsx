export { MerchantHomeScreen as default } from '#features/merchant/home/home-screen.tsx';
