export { DataUsageScreen as default } from '#features/settings/data-usage-screen.tsx';
