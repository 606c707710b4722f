export { ReportsHubScreen as default } from '#features/reports/hub/reports-hub-screen.tsx';
