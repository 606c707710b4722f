export { StoreBrandingScreen as default } from '#features/outlets/setup/store-branding-screen.tsx';
