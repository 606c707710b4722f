export { EmailRoute as default } from '#features/signup/old-addresses.tsx';
