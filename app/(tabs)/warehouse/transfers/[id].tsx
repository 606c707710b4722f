export { TransferDetailScreen as default } from '#features/warehouse/transfers/transfer-detail.tsx';
