export { StoreSetupScreen as default } from '#features/signup/store/store-setup-screen.tsx';
