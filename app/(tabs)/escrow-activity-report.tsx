export { EscrowActivityRoute as default } from '#features/marketplace/payouts/activity-screen.tsx';
