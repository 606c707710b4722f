export { ToStoreCategory as default } from '#features/signup/old-addresses.tsx';
