export { PasscodeScreen as default } from '#features/signup/account/passcode-screen.tsx';
