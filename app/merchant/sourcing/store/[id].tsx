export { SourcingStoreScreen as default } from '#features/merchant/sourcing/store-screen.tsx';
