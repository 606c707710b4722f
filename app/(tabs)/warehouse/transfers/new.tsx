export { NewTransferScreen as default } from '#features/warehouse/transfers/new-transfer-screen.tsx';
