export { DeviceSupportScreen as default } from '#features/support/device-support-screen.tsx';
