export { StorePasscodeScreen as default } from '#features/auth/shared-till/store-passcode-screen.tsx';
