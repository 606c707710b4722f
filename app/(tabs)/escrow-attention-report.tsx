export { EscrowAttentionRedirect as default } from '#features/marketplace/payouts/escrow-view-gate.tsx';
