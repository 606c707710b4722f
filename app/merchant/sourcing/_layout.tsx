export { SourcingMockProvider as default } from '#features/merchant/sourcing/sourcing-provider.tsx';
