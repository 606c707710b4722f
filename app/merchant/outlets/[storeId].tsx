export { OutletSetupScreen as default } from '#features/merchant/outlets/setup-screen.tsx';
