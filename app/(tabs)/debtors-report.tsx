export { CollectionsDueScreen as default } from '#features/reports/till/collections-due-screen.tsx';
