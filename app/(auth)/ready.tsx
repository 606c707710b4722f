export { ToStoreSelection as default } from '#features/signup/old-addresses.tsx';
