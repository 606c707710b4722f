export { TopCustomersScreen as default } from '#features/reports/till/top-customers-screen.tsx';
