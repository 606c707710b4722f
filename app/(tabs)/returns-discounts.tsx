export { ReturnsDiscountsScreen as default } from '#features/reports/till/returns-discounts-screen.tsx';
