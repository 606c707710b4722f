export { MerchantArchiveScreen as default } from '#features/merchant/routes/archive-screen.tsx';
