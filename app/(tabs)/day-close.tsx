export { DayCloseScreen as default } from '#features/reports/till/day-close-screen.tsx';
