export { MovementsScreen as default } from '#features/bayloft/movements/movements-screen.tsx';
