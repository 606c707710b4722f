export { EscrowPayoutRoute as default } from '#features/marketplace/payouts/overview-screen.tsx';
