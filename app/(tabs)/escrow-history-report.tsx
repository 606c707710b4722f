export { EscrowHistoryRedirect as default } from '#features/marketplace/payouts/escrow-view-gate.tsx';
