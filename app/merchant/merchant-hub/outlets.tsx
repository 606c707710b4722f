export { OutletConfigScreen as default } from '#features/merchant/outlets/config-screen.tsx';
