export { DeviceWallScreen as default } from '#features/auth/device/device-wall-screen.tsx';
