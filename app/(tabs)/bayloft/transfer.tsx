export { TransferScreen as default } from '#features/bayloft/transfer/transfer-screen.tsx';
