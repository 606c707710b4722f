export { CategorySalesScreen as default } from '#features/reports/till/category-sales-screen.tsx';
