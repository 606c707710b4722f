export { MerchantShell as default } from '#features/merchant/shell/merchant-shell.tsx';
