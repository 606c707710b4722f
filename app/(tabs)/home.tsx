export { HomeTabScreen as default } from '#features/reports/home/home-tab-screen.tsx';
