export { MerchantInsightsScreen as default } from '#features/reports/insights/merchant-insights-screen.tsx';
