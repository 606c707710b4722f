export { ToCountry as default } from '#features/signup/old-addresses.tsx';
