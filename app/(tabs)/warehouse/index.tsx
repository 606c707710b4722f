export { WarehouseDashboardScreen as default } from '#features/warehouse/dashboard/dashboard-screen.tsx';
