export { ToMerchantHome as default } from '#features/signup/old-addresses.tsx';
