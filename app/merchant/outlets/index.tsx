export { OutletsScreen as default } from '#features/merchant/outlets/outlets-screen.tsx';
