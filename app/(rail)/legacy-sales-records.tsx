export { LegacySalesRecordsScreen as default } from '#features/reports/legacy-sales-records-screen.tsx';
