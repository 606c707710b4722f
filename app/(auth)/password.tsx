export { ToPasscode as default } from '#features/signup/old-addresses.tsx';
