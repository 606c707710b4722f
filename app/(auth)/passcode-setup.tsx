export { PasscodeSetupScreen as default } from '#features/auth/passcode/passcode-setup-screen.tsx';
