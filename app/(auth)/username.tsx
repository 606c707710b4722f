export { ToStoreSetup as default } from '#features/signup/old-addresses.tsx';
