export { SourcingPurchasesScreen as default } from '#features/merchant/sourcing/purchases-screen.tsx';
