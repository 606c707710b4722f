export { InsightsScreen as default } from '#features/reports/insights/insights-screen.tsx';
