export { DevicesScreen as default } from '#features/merchant/devices/devices-screen.tsx';
